#pragma once

#include <memory>

class QuillmarkCore;

// The remote console as the core sees it.
class IRemoteConnector {
public:
    enum Status { New = 0, Running = 2, Stopped = 3 };

    virtual ~IRemoteConnector() = default;
    virtual void Initialize(QuillmarkCore* core) = 0;
    virtual bool Start() = 0;
    virtual bool Stop() = 0;
    virtual int GetStatus() = 0;
};

// The console uses the core, and is built by its own part of the server.
std::unique_ptr<IRemoteConnector> MakeRemoteConnector();
