#pragma once

// What an event of the core carries besides its file and text. The numbers are stored by log targets and
// shown by the remote console.
namespace event {

enum Severity { Success = 0, Info = 1, Warning = 2, Error = 3, Fatal = 4 };

enum Module {
    Signature = 1,
    SignatureSession = 2,
    Verification = 3,
    Configuration = 4,
    Preprocessing = 5,
    Postprocessing = 6,
    BaseApplication = 8,
    SoapConnector = 10,
    Kofax = 11,
    RemoteConnector = 14,
    Timestamp = 15,
    TimestampSession = 16,
    Kcp = 17,
    XmlCapture = 20,
};

}
