#include "pdf/Version.h"
#include "api/Messages.h"
#include "flat/Border.h"

namespace {

// Users show the version of the library, and of the PDF library that it stands on.
char version[] = "2.4.3.13, PDF-Lib " CORDELPDF_VERSION;

}

char* GetCordelAPIVersion(char* productText) {
    if (productText) api::copyText("Flat signing API", productText, cordelapi_room::productText);
    return version;
}

char* GetCordelAPIVersionA(char* productText) {
    if (productText)
        api::copyText("Flat signing API of the signing server", productText, cordelapi_room::productText);
    return version;
}

const char* getErrorCodeText() {
    return api::GetErrorText(100);
}
