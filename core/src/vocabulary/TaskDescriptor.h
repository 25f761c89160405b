#pragma once

#include <wx/string.h>

#include <functional>
#include <memory>

#include "platform/SourceFile.h"

namespace cordelapi::core {
class CSignatureDescriptor;
}

// What a document is, by its name.
enum FileType {
    FileHidden = 1,  // the name begins with a point
    FilePdf = 2,
    FileOther = 3,
    FileImage = 4,
    FileImage5 = 5,  // never found by name; has signature settings of its own
    FileXml = 6,
    FileDigest = 8,
};

// By its extension.
FileType TypeOf(const wxString& filename);

// A document and the names that derive from it: where it goes when signed, backed up or refused. Set the
// folders first, then process a file name.
class TaskDocumentDescriptor {
public:
    // Folders are taken with or without their last separator.
    void setSourcedir(const wxString& folder);
    void setDestdir(const wxString& folder);
    void setBackupdir(const wxString& folder);
    void setErrordir(const wxString& folder);
    const wxString& getDestdir() const { return m_destdir; }
    const wxString& getBackupdir() const { return m_backupdir; }
    const wxString& getErrordir() const { return m_errordir; }

    void processFilename(const wxString& path);
    // By its name in the file system, which may not be UTF-8.
    void processFile(const platform::Path& file);

    // To read it, or to take it away. Opened when it is first asked for; so all that happens to a document
    // happens to the same content. False for links and for what isn't a regular file.
    const platform::SourceFile& getSource() const;
    const platform::Path& getSourcePath() const { return m_path; }
    // The folder that it was found below.
    platform::Path getSourceRoot() const;
    // For people: the same as a text.
    const wxString& getSourcefile() const { return m_sourcefile; }
    const wxString& getDocumentdir() const { return m_documentdir; }
    const wxString& getFilename() const { return m_filename; }
    const wxString& getExtension() const { return m_extension; }
    // What lies between the source folder and the name, with a separator at both ends: "/" or "/sub/".
    const wxString& getPathoffset() const { return m_pathoffset; }
    const wxString& getDestfile() const { return m_destfile; }
    const wxString& getBackupfile() const { return m_backupfile; }
    const wxString& getErrorfile() const { return m_errorfile; }
    int getFiletype() const { return m_filetype; }

    // An image that was converted goes on as "image.tif.pdf", whose content lies somewhere else.
    void setConvertedFile(const platform::Path& pdf);
    // The image then.
    const wxString& getOriginfile() const { return m_originfile; }
    const platform::SourceFile& getOrigin() const { return *m_origin; }

    const wxString& getDetachedSigfileExt() const { return m_detachedExt; }
    void setDetachedSigfileExt(const wxString& extension) { m_detachedExt = extension; }
    const wxString& getEnvelopedSigfileExt() const { return m_envelopedExt; }
    void setEnvelopedSigfileExt(const wxString& extension) { m_envelopedExt = extension; }
    const wxString& getTimestampExt() const { return m_timestampExt; }
    const wxString& getDigestSigfileExt() const { return m_digestExt; }

    // Extension and name of the signature file beside the document: "p7s", "invoice.pdf.p7s".
    const wxString& getSigfileExt(const cordelapi::core::CSignatureDescriptor* settings) const;
    wxString getSigfileName(const cordelapi::core::CSignatureDescriptor* settings) const;

private:
    void nameTargets();

    platform::Path m_path;
    mutable std::shared_ptr<const platform::SourceFile> m_source;
    std::shared_ptr<const platform::SourceFile> m_origin;
    wxString m_sourcedir, m_destdir, m_backupdir, m_errordir;
    wxString m_sourcefile, m_documentdir, m_filename, m_extension, m_pathoffset;
    wxString m_destfile, m_backupfile, m_errorfile, m_originfile;
    wxString m_detachedExt = "p7s", m_envelopedExt = "p7m", m_timestampExt = "tsr", m_digestExt = "sig";
    int m_filetype = FileHidden;
};

// How a document was signed, written into the task by the base engine. A task that arrives with anything but
// SignByFileType is signed with the engine's fixed settings.
enum ProcessingMode {
    Ignored = 0,
    SignByFileType = 1,
    SignedInPdf = 2,
    SignedDetached = 3,
    SignedEnveloped = 4,
    TimestampedApart = 5,
    SignedInTiff = 6,
};

// Whether the signature is a file of its own, of no use without the document beside it.
constexpr bool IsBeside(int processingMode) {
    return processingMode == SignedDetached || processingMode == TimestampedApart;
}

// One signing job with what it overrides of the configured settings.
class CTaskDescriptor {
public:
    int processingMode = SignByFileType;
    TaskDocumentDescriptor document;
    // An image was turned into a PDF first; the document's origin file names it.
    bool converted = false;

    // Each empty: as configured.
    wxString reason;
    wxString location;
    wxString digestAlgorithm;
    wxString signaturePositionFile;
    wxString parameterFile;
    // Of the position file, opened when the settings are made: they name it as long as this task lives.
    mutable std::shared_ptr<const platform::SourceFile> picture;

    // For remote signing services: the name that the signer gets to see (else the file's), and what the front
    // end wants to be passed on.
    wxString displayName;
    wxString token;
    // Told of the signed copy before that takes its place.
    std::function<void(const platform::Path&)> beforePlaced;
    // When it has it, and the document could still be signed once more by what its steps have left.
    std::function<void()> afterPlaced;

    void setDocumentFile(const wxString& path) { document.processFilename(path); }
    // The provider's number of the digest algorithm, -1 for none or an unknown one.
    int getDigestAlgorithmId() const;
};

enum DocumentResult {
    Signed = 12,
    SignedWithFile = 13,  // a detached signature beside the document
    Skipped = 20,
    LeftInPlace = 21,
    Failed = 22,
    AwaitsSigner = 24,  // who confirms a remote signature: its next step comes later
};

// Where a remote signature stands after a step.
enum RemoteState { RemoteComplete = 0, TanAwaited = 1, RemoteWaiting = 2, WrongTan = 4 };

class SignResultDescriptor {
public:
    int result = Skipped;
    int errorCode = 0;
    wxString message;
    // What was written; empty when nothing was signed.
    wxString signedFile;

    // Of a remote signature; the next step needs them in its CRemoteSignTaskDescriptor.
    int remoteState = RemoteComplete;
    wxString processId, processUrl;
    int processMode = 0;
    wxString userSessionSalt, userSessionContent;

    bool IsSigned() const { return result == Signed || result == SignedWithFile; }
    // The service has the signature, but the document doesn't: the next step fetches it.
    void FetchLater() {
        errorCode = 0;
        message.clear();
        remoteState = RemoteWaiting;
    }
};
