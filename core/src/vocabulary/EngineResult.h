#pragma once

// What the operations of an engine answer.
enum EngineResult {
    EngineSuccess = 1,
    EngineMisconfigured = 2,  // it cannot work with its configuration
    EngineNoSession = 3,      // session not opened or lost, card refuses the hash, or the signed copy is bad
    EngineFatal = 4,          // the provider cannot go on (the core is stopped); file missing or locked
    EngineNotRunning = 5,     // also: session limit reached, signing failed
    EngineUnsupported = 6,    // also: no certificate selected, signed copy could not be moved into place
    EngineSkipped = 20,       // the configuration says that the document is not signed
    EngineRejected = 23,      // refused in review
};

enum EngineState { EngineRunning = 1, EnginePaused = 2, EngineStopped = 3, EngineNew = 4 };
