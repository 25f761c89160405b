#pragma once

#include <chrono>

#include "platform/Files.h"

class CTaskDescriptor;
class IEngineHost;
struct EngineProgress;

// Turns images into PDF documents, for those who want them signed as such.
class ImageConverter {
public:
    ImageConverter(IEngineHost& core, const EngineProgress& progress) : m_core(core), m_progress(progress) {}

    // The task goes on with the PDF, which its engine deletes at the end. False without an event when the
    // engine was stopped meanwhile.
    bool Convert(CTaskDescriptor& task);

private:
    const platform::Path& TemporaryFolder();  // empty when there is none that only we can read

    IEngineHost& m_core;
    const EngineProgress& m_progress;
    platform::Path m_folder;
    std::chrono::steady_clock::time_point m_folderSeen{}, m_nextCleaning{};
};
