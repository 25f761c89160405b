#pragma once

#include "platform/Files.h"

// A certificate as a file for other programs.
bool SaveCertificate(const platform::Path& file, platform::ByteView certificate);
// Shown with the desktop's viewer.
bool ShowCertificate(platform::ByteView certificate);
