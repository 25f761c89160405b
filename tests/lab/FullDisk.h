// A small disk of its own in place of a folder, full until there is room again. One without inodes looks
// empty.
#pragma once

#include <sys/mount.h>

#include <filesystem>
#include <fstream>
#include <string>

namespace lab {

class FullDisk {
public:
    enum Lack { Space, Inodes };

    explicit FullDisk(std::filesystem::path folder, Lack lack = Space)
        : m_folder(std::move(folder)),
          m_isThere(::mount("tmpfs", m_folder.c_str(), "tmpfs", 0,
                            lack == Space ? "size=4m" : "size=40m,nr_inodes=1") == 0) {
        if (m_isThere && lack == Space) std::ofstream(m_folder / ".rest") << std::string(5 << 20, 'x');
    }
    ~FullDisk() {
        if (m_isThere) ::umount2(m_folder.c_str(), MNT_DETACH);  // also while a failed test's server runs
    }
    FullDisk(const FullDisk&) = delete;

    explicit operator bool() const { return m_isThere; }  // not everybody may mount one
    void makeRoom(int files = 1000) const {
        std::filesystem::remove(m_folder / ".rest");
        const std::string inodes = "nr_inodes=" + std::to_string(files + 1);  // one for the folder
        ::mount("tmpfs", m_folder.c_str(), "tmpfs", MS_REMOUNT, inodes.c_str());
    }

private:
    const std::filesystem::path m_folder;
    const bool m_isThere;
};

}
