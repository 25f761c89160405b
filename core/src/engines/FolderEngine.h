#pragma once

#include <utility>
#include <vector>

#include "core/src/engines/BaseEngine.h"
#include "platform/SourceFile.h"
#include "platform/Worker.h"

// What engines have in common whose documents arrive in folders: a worker that looks there again and again,
// and the folders themselves.
class FolderEngine : public CBaseEngine {
public:
    FolderEngine();
    ~FolderEngine() override;

    int Pause() override;
    int Resume() override;
    int Stop() override;

protected:
    void BeginWork(std::unique_ptr<platform::Worker> worker);
    void StopWork();  // when the present round is done
    // Also for the destructors of derived engines: the worker uses them to the end.
    void EndWork();

    // Each with what the operator is told when this server's user can't write to it.
    using Folders = std::vector<std::pair<platform::Path, unsigned>>;
    bool HasFolders(const Folders& folders, bool tell);
    bool FindFolders(const Folders& folders);  // at the start
    void Complain(unsigned message);           // about the configuration

    bool IsBusy(const platform::SourceFile& file) { return m_busy.isBusy(file); }
    bool IsKnownBusy(const platform::Path& file) const { return m_busy.isKnownBusy(file); }

private:
    platform::BusyFiles m_busy;
    std::unique_ptr<platform::Worker> m_worker;
};
