#pragma once

// The windows in which people enter the PIN of a smart card, for programs with a desktop. Asked on any thread
// while the wxWidgets application runs; without one every entry counts as cancelled.
void RegisterPinWindow();
