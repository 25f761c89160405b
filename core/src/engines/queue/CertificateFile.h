#pragma once

#include "platform/Files.h"

// A certificate as a file for other programs.
bool SaveCertificate(const platform::Path& file, platform::ByteView certificate);
// Whether it is a file as the function above writes them, which holds nothing else.
bool IsCertificateFile(const platform::Path& file);
