#include "core/src/engines/capturexml/ReviewProgram.h"

#include "platform/Settings.h"

namespace {

std::string Registered(const char* name) {
    // A 32-bit installation stands below the first key.
    for (const char* software : {"SOFTWARE\\WOW6432Node\\", "SOFTWARE\\"}) {
        const std::string key = std::string(software) + "Vorlund\\Quillmark PDF Betrachter";
        const auto value = platform::readText(platform::Hive::machine, key, name);
        if (value && !value->empty()) return *value;
    }
    return {};
}

}

platform::Path ReviewProgramPath() {
    if (const std::string program = Registered("Exe"); !program.empty())
        return platform::withSlashes(program);
    const std::string folder = Registered("Path");
    return folder.empty() ? "" : platform::joinPath(folder, "QuillmarkPDFBetrachter.exe");
}

bool IsReviewProgramInstalled() {
    const platform::Path program = ReviewProgramPath();
    return !program.empty() && platform::fileFacts(program).has_value();
}
