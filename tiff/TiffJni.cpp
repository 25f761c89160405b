/*
 * Keeps opened TIFF files in one map and passes calls on to them by number. load adds a file, the
 * other functions look it up, and cleanup destroys it.
 */
#include "tiff/TiffJni.h"

#include "tiff/Tiff.h"

#include <map>

namespace {

std::map<int, CTiff> instances;

CTiff* getInstance(int id) {
    const auto found = instances.find(id);
    return found == instances.end() ? nullptr : &found->second;
}

// Both readers share this path. Any code but 0 turns into empty bytes, just like an unknown
// number.
platform::Bytes read(int id, uint32_t index, int (CTiff::*reader)(uint32_t, CPieces&)) {
    CTiff* tiff = getInstance(id);
    CPieces pieces;
    return tiff && (tiff->*reader)(index, pieces) == 0 ? pieces.joined() : platform::Bytes();
}

}

int CTiffJni::load(const std::string& path) {
    // One above the highest number in use. With 1, 2 and 3 loaded, cleaning up 1 makes the next 4,
    // but cleaning up 3 gives out 3 again.
    const int id = instances.empty() ? 1 : instances.rbegin()->first + 1;
    // Built inside the map, since a CTiff can't be copied.
    instances.try_emplace(id, path);
    return id;
}

void CTiffJni::cleanup(int id) {
    instances.erase(id);
}

bool CTiffJni::isValid(int id) {
    const CTiff* tiff = getInstance(id);
    return tiff && tiff->isValid();
}

int CTiffJni::getLastError(int id) {
    const CTiff* tiff = getInstance(id);
    return tiff ? tiff->getLastError() : -1;
}

int CTiffJni::getSignedPageCount(int id) {
    CTiff* tiff = getInstance(id);
    return tiff ? tiff->getSignatureCount() : -1;
}

platform::Bytes CTiffJni::getSignature(int id, uint32_t index) {
    return read(id, index, &CTiff::getSignature);
}

platform::Bytes CTiffJni::getSignedData(int id, uint32_t index) {
    return read(id, index, &CTiff::getSignedData);
}
