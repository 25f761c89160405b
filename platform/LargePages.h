#pragma once

#include <cstddef>

namespace platform {

// To be called before a large buffer is used. Touching 100 MB in small memory pages for the first time takes
// longer than everything else that is done with them.
void wishLargePages(void* data, size_t size);

}
