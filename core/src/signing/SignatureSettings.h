#pragma once

#include <array>

#include "apiext/src/SignatureDescriptor.h"
#include "platform/Files.h"

class CTaskDescriptor;
class IEngineHost;
namespace Quillmark::Configuration {
class CConfiguration;
}

// What an engine may add to each signature.
class ISignatureHooks {
public:
    // The last word on the settings of one document.
    virtual void AdjustSignatureSettings(cordelapi::core::CSignatureDescriptor*) {}
    // After each document that went to the provider.
    virtual void AfterSignature() {}

protected:
    ~ISignatureHooks() = default;
};

// Which signature each kind of document gets, and what a task changes of that for its own.
class SignatureSettings {
public:
    using Descriptor = cordelapi::core::CSignatureDescriptor;

    SignatureSettings(IEngineHost& core, Quillmark::Configuration::CConfiguration& config);

    // An engine may change them until it starts.
    Descriptor& For(const CTaskDescriptor& task);
    Descriptor& For(int filetype);
    // What the configuration does with such files, of CSignatureModeDescriptor.
    int ModeOf(int filetype) const;

    // What the task and its parameter file set for this document. True when the file chooses the hash
    // algorithm.
    bool ApplyTask(const CTaskDescriptor& task, Descriptor& settings, ISignatureHooks& hooks) const;

private:
    enum Kind { Pdf, Other, Image, Image5, Xml, Digest, Fixed, Kinds };

    static Kind KindOf(int filetype);
    void ApplyPositions(const CTaskDescriptor& task, Descriptor& settings) const;
    bool ApplyParameterFile(const CTaskDescriptor& task, Descriptor& settings) const;

    IEngineHost& m_core;
    Quillmark::Configuration::CConfiguration& m_config;
    std::array<Descriptor, Kinds> m_prepared;
    platform::Path m_missing;  // of what visible signatures look like: its share may be back for the next one
};
