/*
 * Derives from the path of one document where it goes when signed, backed up or refused, what type
 * it is and what its signature file is called. The path is split into the part below the source
 * folder and the name, and both are put behind each target folder. The content is opened on first
 * use and then kept, until another name is processed or a converted PDF takes its place.
 */
#include "core/src/vocabulary/TaskDescriptor.h"

#include <utility>

#include "apiext/src/SignatureDescriptor.h"
#include "apiext/src/Text.h"

namespace text = cordelapi::text;

namespace {

// "/out" and "/out/" are the same folder; the path offset brings the separator. The root stays empty.
wxString Folder(wxString path) {
    while (path.EndsWith("/") || path.EndsWith("\\")) path.RemoveLast();
    return path;
}

// The last point counts: "a.tar.gz" gives "gz". A name such as ".pdf", with its only point at the
// start, has no extension.
wxString ExtensionOf(const wxString& filename) {
    const int point = filename.Find('.', true);
    return point <= 0 ? wxString() : filename.Mid(point + 1);
}

}

// Expects a name without its folder. The point is tested first, so ".a.pdf" is hidden and not a
// PDF.
FileType TypeOf(const wxString& filename) {
    if (filename.StartsWith(".")) return FileHidden;
    static const struct {
        wxString extension;
        FileType type;
    } types[] = {{"pdf", FilePdf},    {"tif", FileImage}, {"tiff", FileImage}, {"jpg", FileImage},
                 {"jpeg", FileImage}, {"xml", FileXml},   {"dig", FileDigest}, {"digest", FileDigest}};
    const wxString extension = ExtensionOf(filename);
    for (const auto& known : types)
        if (extension.IsSameAs(known.extension, false)) return known.type;
    return FileOther;
}

// Names already derived stay as they are: this folder is used when the next file name is
// processed.
void TaskDocumentDescriptor::setSourcedir(const wxString& folder) {
    m_sourcedir = Folder(folder);
}
void TaskDocumentDescriptor::setDestdir(const wxString& folder) {
    m_destdir = Folder(folder);
}
void TaskDocumentDescriptor::setBackupdir(const wxString& folder) {
    m_backupdir = Folder(folder);
}
void TaskDocumentDescriptor::setErrordir(const wxString& folder) {
    m_errordir = Folder(folder);
}

void TaskDocumentDescriptor::processFile(const platform::Path& file) {
    // This sets m_path from the text, which may not match the octets on disk, so the true path has
    // to be put in afterwards.
    processFilename(text::fromPath(file.native()));
    m_path = file;
}

void TaskDocumentDescriptor::processFilename(const wxString& path) {
    m_path = text::path(path);
    // Else getSource() would go on giving the content of the document before.
    m_source.reset();
    m_sourcefile = path;
    // Without a separator this is -1, so that separator + 1 is 0 below: the folder is empty and
    // the whole path is the name.
    const int separator = path.Find('/', true);
    m_documentdir = separator == wxNOT_FOUND ? wxString() : path.Left(separator);
    m_filename = path.Mid(separator + 1);

    // With the source folder "/in", "/in/sub/a.pdf" has the folder "/in/sub/" and the offset
    // "/sub/". The "/" added in the comparison keeps "/input/" from counting as a part of "/in".
    const wxString folder = path.Left(separator + 1);
    // A document from elsewhere (a backup named by an index file) has no place below the source folder.
    m_pathoffset = folder.StartsWith(m_sourcedir + "/") ? folder.Mid(m_sourcedir.length()) : wxString("/");
    if (m_sourcedir.empty()) m_pathoffset = folder;
    nameTargets();
}

// Has to run after each change of m_filename or m_pathoffset. "/out", "/sub/" and "a.pdf" make
// "/out/sub/a.pdf".
void TaskDocumentDescriptor::nameTargets() {
    m_extension = ExtensionOf(m_filename);
    m_filetype = TypeOf(m_filename);
    m_destfile = m_destdir + m_pathoffset + m_filename;
    m_backupfile = m_backupdir + m_pathoffset + m_filename;
    m_errorfile = m_errordir + m_pathoffset + m_filename;
}

void TaskDocumentDescriptor::setConvertedFile(const platform::Path& pdf) {
    m_originfile = m_sourcefile;
    // Opens the image while m_path still names it. The exchange then keeps it as the origin and
    // leaves m_source empty, so that the next getSource() opens the PDF.
    getSource();
    m_origin = std::exchange(m_source, nullptr);
    m_path = pdf;
    m_sourcefile += ".pdf";
    m_filename += ".pdf";
    nameTargets();
}

platform::Path TaskDocumentDescriptor::getSourceRoot() const {
    // The folder of documents from elsewhere is the choice of who named them.
    const std::string root = text::path(m_sourcedir) + "/";
    // A converted PDF that lies outside the source folder gets its own folder as root.
    return m_path.native().starts_with(root) ? platform::Path(root) : m_path.parent_path();
}

const platform::SourceFile& TaskDocumentDescriptor::getSource() const {
    // Copies of the descriptor made after this share the opened file; those made before open their
    // own.
    if (!m_source) m_source = std::make_shared<platform::SourceFile>(getSourceRoot(), m_path);
    return *m_source;
}

const wxString& TaskDocumentDescriptor::getSigfileExt(
    const cordelapi::core::CSignatureDescriptor* settings) const {
    if (!settings) return m_detachedExt;
    // The order decides where settings answer yes to more than one: timestamp, then enveloped,
    // then digest.
    if (settings->isTimestampedSignature()) return m_timestampExt;
    if (settings->isEnvelopedSignature()) return m_envelopedExt;
    if (settings->isDigestSignature()) return m_digestExt;
    return m_detachedExt;
}

wxString TaskDocumentDescriptor::getSigfileName(const cordelapi::core::CSignatureDescriptor* settings) const {
    return m_filename + "." + getSigfileExt(settings);
}

int CTaskDescriptor::getDigestAlgorithmId() const {
    return cordelapi::core::CSignatureDescriptor::checkSignatureHashAlgo(digestAlgorithm);
}
