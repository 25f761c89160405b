#pragma once
// Places for documents in folders that others may write to, too. Whoever may fetch documents there can put a
// link in the place of a sub-folder at any moment, and what is written by name then replaces a file of ours.
// So the folders on the way are opened one by one, and everything happens in the one that was opened.

#include "platform/Descriptor.h"
#include "platform/Files.h"

namespace platform {

// The folder of `file`. Fails with ELOOP when a link leads to it from `root`, which itself may be a link, and with
// EACCES for the server's own places.
Descriptor openFolderOf(const Path& root, const Path& file);

// Made for one step of the work, then forgotten: that costs some microseconds, and documents that wait by the
// thousand hold no descriptors. Keep names, and open them anew for the next step:
//
//     copyFile(source.content(), TargetFile(output, output / "sub/a.pdf").path());
//
//     const TargetFile place(output, document);
//     if (!place) return false;  // errno: ELOOP for a link, ENOENT for a missing folder
//     writeFile(place.beside(".a.processing"), data) && moveFile(place.beside(".a.processing"),
//     place.path());
//
// The file itself may be missing, or a link: all functions of Files.h that write replace it.
class TargetFile {
public:
    TargetFile(const Path& root, const Path& file);
    explicit operator bool() const { return folder_ >= 0; }

    // For all that takes names, as long as this object lives; for people, use the name that it was made of.
    // Without a folder nothing can be found or written there.
    const Path& path() const { return path_; }
    Path beside(const Path& name) const { return path_.parent_path() / name; }  // in the same folder

private:
    Descriptor folder_;
    Path path_;
};

}
