#include "core/src/signing/ImageConverter.h"

#include <unistd.h>

#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "core/src/filing/Filing.h"
#include "core/src/filing/StagedDocument.h"
#include "core/src/signing/EngineProgress.h"
#include "core/src/vocabulary/ApplicationContext.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "core/src/vocabulary/TaskDescriptor.h"
#include "pdf/PdfConverter.h"
#include "platform/Log.h"

using std::chrono::steady_clock;
namespace text = cordelapi::text;

namespace {

const platform::Logger logger("Quillmark.ImageConverter");

constexpr std::chrono::minutes leftOver{60};

// An image that is delivered again replaces what was made of it before, signed or not. Any other PDF of that
// name is a document of its own, whether it was delivered or has yet to be.
bool IsPlaceFree(const TaskDocumentDescriptor& image) {
    const platform::Path beside = image.getSourcePath().native() + ".pdf";
    const platform::TargetFile target =
        filing::PlaceOf(image.getDestdir(), text::path(image.getDestfile() + ".pdf"));
    const bool isInPlace = platform::isSameFile(beside.parent_path(), target.path().parent_path());
    if (!isInPlace && platform::fileFacts(beside)) return false;
    return !platform::fileFacts(target.path()) || isMadeOfPicture(target.path());
}

}

// Into the private folder: in the image's own, a server that is killed would leave one document more.
bool ImageConverter::Convert(CTaskDescriptor& task) {
    const wxString image = task.document.getSourcefile();
    const platform::Path folder = TemporaryFolder();
    const platform::Path pdf = StagingPath(folder);
    // The converter goes by the extension, so the opened file gets a name that has it.
    const platform::SourceFile& opened = task.document.getSource();
    const bool isFree = IsPlaceFree(task.document);
    if (!isFree)
        logger.warn(text::utf8(task.document.getDestfile()),
                    ".pdf is the place of another document, so the image stays one");
    const platform::Path named = pdf.native() + text::path("." + task.document.getExtension());
    const bool converted = isFree && !folder.empty() && opened &&
                           ::symlink(opened.content().c_str(), named.c_str()) == 0 &&
                           m_core.GetSignatureProvider()->ConvertImage(text::fromBytes(named.native()),
                                                                       text::fromBytes(pdf.native()));
    if (!folder.empty()) ::unlink(named.c_str());
    if (!converted && m_progress.IsStopped()) return false;
    m_core.LogEvent(converted ? event::Success : event::Error, event::Signature, image,
                    CMsg::Text(converted ? msg::ImageConverted : msg::ImageNotConverted));
    if (converted) {
        task.converted = true;
        task.document.setConvertedFile(pdf);
    }
    return converted;
}

// Looked at again and again, since somebody may tidy up.
const platform::Path& ImageConverter::TemporaryFolder() {
    const auto now = steady_clock::now();
    if (!m_folder.empty() && now < m_folderSeen + std::chrono::seconds(1)) return m_folder;
    m_folder.clear();
    m_folderSeen = now;
    platform::Path folder = platform::privateTempFolder();
    const std::string instance = text::path(m_core.GetAppContext()->GetInstanceId());
    if (!folder.empty() && !instance.empty()) {
        folder /= instance;
        if (!platform::makeFolders(folder)) {
            logger.error("Error on create instance TempDir: ", folder.native());
            return m_folder;
        }
    }
    if (folder.empty()) logger.error("Error on create TempDir");
    if (!folder.empty() && now >= m_nextCleaning) {
        DropAbandoned(folder, leftOver);
        m_nextCleaning = now + leftOver;
    }
    return m_folder = folder;
}
