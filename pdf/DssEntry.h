#pragma once

#include <cstdint>
#include <string>

// What a Document Security Store keeps for one signature; each text is Base64, empty when absent.
struct pdf_dss_struct {
    int32_t signatureIndex = -1;  // from 0; -1 is the last signature
    std::string certificate;
    std::string ocspResponse;
    std::string crl;
};
