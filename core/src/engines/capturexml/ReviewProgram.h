#pragma once

#include "platform/Files.h"

// The separate program in which an operator reviews PDF documents. Its installation registers itself in the
// machine's settings; the path is empty where it has not.
platform::Path ReviewProgramPath();
bool IsReviewProgramInstalled();
