#pragma once

namespace api {

/// A message text in UTF-8: table 0 is German, 1 and 2 spell it without umlauts. Empty for an unknown code.
const char* GetErrorText(int code, int table = 0);

}
