/*
 * Turns the configuration into one set of signature settings for each kind of file and lays the
 * wishes of a single task over them. The constructor fills m_prepared once, and For picks the
 * entry by file type, or the Fixed one when the task isn't signed by its type. ApplyTask then
 * changes the settings it is given in a fixed order, where the later source wins: the task's own
 * values, the hooks, the position file and the parameter file. m_missing remembers a definition or
 * picture that couldn't be found, so that For can try again once it is there.
 */
#include "core/src/signing/SignatureSettings.h"

#include <sys/stat.h>
#include <sys/xattr.h>

#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "core/src/appearance/FileSignPositionConfig.h"
#include "core/src/appearance/LogoConfiguration.h"
#include "core/src/config/Configuration.h"
#include "core/src/config/FileSignSettings.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "core/src/vocabulary/TaskDescriptor.h"
#include "core/src/vocabulary/Texts.h"

using cordelapi::core::CSignatureDescriptor;
using Quillmark::Configuration::CFileSignPositionConfig;
using Quillmark::Configuration::CFileSignSettings;
using Quillmark::Configuration::CSignaturePosition;
using Modes = CSignatureModeDescriptor;

namespace text = cordelapi::text;

namespace {

// What a mode means outside of PDF files, where what isn't listed is an enveloping signature.
int PropertiesOf(int mode) {
    switch (mode) {
        case Modes::SMIME_DETACHED:
            return CSignatureDescriptor::DETACHED;
        case Modes::SMIME_TIMESTAMP:
            return CSignatureDescriptor::TIMESTAMPED;
        default:
            return CSignatureDescriptor::ENVELOPED;
    }
}

int PdfPropertiesOf(int mode) {
    constexpr int pdf = CSignatureDescriptor::PDF, visible = CSignatureDescriptor::VISIBLE,
                  timestamped = CSignatureDescriptor::TIMESTAMPED;
    // The properties are flags that add up: PDF_VISIBLE_TIMESTAMP_SIG gives PDF, VISIBLE and
    // TIMESTAMPED together. The S/MIME modes treat a PDF like any other file and so set no PDF
    // flag.
    switch (mode) {
        case Modes::PDF_SIG:
            return pdf;
        case Modes::PDF_TIMESTAMP_SIG:
            return pdf | timestamped;
        case Modes::PDF_VISIBLE_SIG:
            return pdf | visible;
        case Modes::PDF_VISIBLE_TIMESTAMP_SIG:
            return pdf | visible | timestamped;
        case Modes::SMIME_DETACHED:
        case Modes::SMIME_EMBEDDED:
        case Modes::SMIME_TIMESTAMP:
            return PropertiesOf(mode);
        default:
            return CSignatureDescriptor::DETACHED;  // such files are not signed at all
    }
}

int ImagePropertiesOf(int mode) {
    switch (mode) {
        case Modes::TIFF_EMBEDDED:
            return CSignatureDescriptor::TIFF;
        case Modes::TIFF_EMBEDDED_TIMESTAMP:
            return CSignatureDescriptor::TIFF | CSignatureDescriptor::TIMESTAMPED;
        // The S/MIME modes mean the same for images as for other files.
        default:
            return PropertiesOf(mode);
    }
}

int DigestPropertiesOf(const Modes& modes) {
    // BINARY_MODE refers to the setting for other files: with SMIME_DETACHED there, digests become
    // DETACHED, too. ModeOf follows the same reference, and the two have to agree.
    if (modes.GetDigestMode() == Modes::BINARY_MODE) return PropertiesOf(modes.GetBinaryMode());
    if (modes.GetDigestMode() == Modes::DIGEST_PKCS1) return CSignatureDescriptor::DIGEST;
    return PropertiesOf(modes.GetDigestMode());
}

// False when there is nothing to show. `missing`: the definition or its picture, when that can't be found.
bool ShowSignature(const CSignaturePosition* position, CSignatureDescriptor& settings,
                   platform::Path& missing) {
    // Cleared first, so that an empty path afterwards means there is nothing to wait for.
    missing.clear();
    if (!position) return false;
    const platform::Path definition = SettingPath(position->getDefinition());
    CLogoConfiguration appearance;
    if (!appearance.loadConfig(position->getDefinition())) {
        missing = definition;
        return false;
    }
    // A size of zero or less is a matter of the definition's content, not of a missing file.
    // `missing` stays empty, so For won't try again.
    if (appearance.getWidth() <= 0 || appearance.getHeight() <= 0) return false;
    settings.setFormfieldOrigin(position->getAnchor(), position->getXPosition(), position->getYPosition(),
                                appearance.getWidth(), appearance.getHeight());
    settings.setFormfieldPage(position->getPagePosition(), position->getPage());
    const auto fields = appearance.buildSignatureFormField();
    settings.setFormfields(&fields);
    const platform::Path picture = SettingPath(appearance.getImage());
    // A picture was named but not loaded. A bare name is looked for beside the definition:
    // logo.png with /a/sign.xml gives /a/logo.png. The result is still true, since the signature
    // can be shown without its picture.
    if (!picture.empty() && !fields.getBackground())
        missing = picture.has_parent_path() ? picture : definition.parent_path() / picture;
    return true;
}

// Whether the readers of a document may see this picture from its folder, too. Its owner may have meant it
// for fewer people.
bool IsForReadersOf(const platform::FileFacts& document, const platform::SourceFile& opened,
                    const platform::FileFacts& folder) {
    const platform::FileFacts& picture = opened.opened();
    if (picture.mode & S_IROTH) return true;
    // An access list names them whatever group the file has.
    const auto hasList = [&] {
        // With no buffer and size 0, getxattr only returns the length of the list, or -1 when
        // there is none. It is asked only if the group differs from the folder's.
        return ::getxattr(opened.content().c_str(), "system.posix_acl_access", nullptr, 0) > 0;
    };
    const bool isForColleagues = picture.mode & S_IRGRP && (picture.group == folder.group || hasList());
    if (isForColleagues && !(folder.mode & S_IWOTH)) return true;  // only they hand in documents there
    // Else the picture needs the document's owner and must not be closed to anyone the document is
    // open to. With the document at 0640, a picture at 0600 leaves the group's read bit over and
    // is refused. With both at 0600 nothing is left over and it is accepted.
    return picture.owner == document.owner && !(document.mode & ~picture.mode & (S_IRGRP | S_IROTH));
}

// Who hands in a document would get any picture back that we may read. So it has to lie beside the position
// file, however that names it.
std::shared_ptr<platform::SourceFile> OpenPicture(const CTaskDescriptor& task, const platform::Path& folder,
                                                  const wxString& name) {
    const platform::Path picture = folder / SettingPath(name);
    // A folder that isn't there is this one as the client sees it, such as "S:\spool" or "/Volumes/spool".
    const auto named = platform::fileFacts(picture.parent_path()), place = platform::fileFacts(folder);
    // A folder that exists here must be the position file's own. If /other exists, /other/logo.png
    // is refused, but if there is no /other, logo.png is taken from the position file's folder.
    if (!place || (named && !named->isSameFile(*place))) return {};
    // Only the last part of the name is used, so whatever path was given, the file opened is one
    // in this folder.
    auto opened = std::make_shared<platform::SourceFile>(folder, folder / picture.filename());
    // A converted task has the PDF made from the image as its source. Who may read the document is
    // told by the file that was delivered.
    const platform::SourceFile& document =
        task.converted ? task.document.getOrigin() : task.document.getSource();
    return *opened && IsForReadersOf(document.opened(), *opened, *place) ? opened : nullptr;
}

}

SignatureSettings::SignatureSettings(IEngineHost& core, Quillmark::Configuration::CConfiguration& config)
    : m_core(core), m_config(config) {
    const Modes& modes = *m_config.GetSignatureMode();
    const auto& attributes = *m_config.GetPDFSignatureAttributes();

    m_prepared[Pdf].setProperties(PdfPropertiesOf(modes.GetPDFMode()));
    m_prepared[Other].setProperties(PropertiesOf(modes.GetBinaryMode()));
    m_prepared[Image].setProperties(ImagePropertiesOf(modes.GetImageMode()));
    // Image5 knows no TIFF signature. TIFF_EMBEDDED gives TIFF for Image, but falls to ENVELOPED
    // here.
    m_prepared[Image5].setProperties(PropertiesOf(modes.GetImageMode()));
    m_prepared[Xml].setProperties(PropertiesOf(modes.GetXMLMode()));
    m_prepared[Digest].setProperties(DigestPropertiesOf(modes));
    m_prepared[Fixed].setProperties(CSignatureDescriptor::DETACHED);
    // Has to follow the properties, which tell who needs the address. For may set the PDF
    // properties again later, and the address is then already in place.
    for (CSignatureDescriptor& settings : m_prepared)
        if (settings.isTimestampedSignature()) settings.setTimestampURL(attributes.GetTimestampURL());

    CSignatureDescriptor& pdf = m_prepared[Pdf];
    pdf.setReason(attributes.GetReason());
    pdf.setLocation(attributes.GetLocation());
    pdf.setContactInfo(attributes.GetContact());
    pdf.setLockAfterSign(attributes.IsLockAfterSign());
    pdf.setIgnorePNGTransparency(attributes.isIgnorePNGTransparency());
    const auto* position = m_config.GetDefaultSignaturePosition();
    // Without its appearance a PDF gets an invisible signature instead of none. If only a file was
    // missing, For restores the configured properties when it turns up.
    if (pdf.isVisibleSignature() && !ShowSignature(position, pdf, m_missing)) {
        m_core.LogEvent(event::Error, event::Configuration, position ? position->getDefinition() : wxString(),
                        CMsg::Text(msg::BadAppearance));
        pdf.setProperties(CSignatureDescriptor::PDF);
    }
}

// The reference leads into m_prepared, so a change made through it would hold for later documents
// of the same kind. Settings for a single task belong in a copy.
CSignatureDescriptor& SignatureSettings::For(const CTaskDescriptor& task) {
    return task.processingMode == SignByFileType ? For(task.document.getFiletype()) : m_prepared[Fixed];
}

CSignatureDescriptor& SignatureSettings::For(int filetype) {
    CSignatureDescriptor& settings = m_prepared[KindOf(filetype)];
    // m_missing is empty in the normal case, which spares the look at the disk. ShowSignature sets
    // it anew: empty when everything was found, or the picture's path when only the definition has
    // turned up. In the second case the signature is visible already, and the picture is tried
    // again with a later document.
    if (filetype == FilePdf && !m_missing.empty() && platform::fileFacts(m_missing) &&
        ShowSignature(m_config.GetDefaultSignaturePosition(), settings, m_missing))
        settings.setProperties(PdfPropertiesOf(m_config.GetSignatureMode()->GetPDFMode()));
    return settings;
}

SignatureSettings::Kind SignatureSettings::KindOf(int filetype) {
    switch (filetype) {
        case FilePdf:
            return Pdf;
        case FileImage:
            return Image;
        case FileImage5:
            return Image5;
        case FileXml:
            return Xml;
        case FileDigest:
            return Digest;
        default:
            return Other;
    }
}

// Tells which mode is configured, where KindOf only tells which settings apply. A type that isn't
// listed is IGNORED here, although KindOf counts it as Other.
int SignatureSettings::ModeOf(int filetype) const {
    const Modes& modes = *m_config.GetSignatureMode();
    switch (filetype) {
        case FilePdf:
            return modes.GetPDFMode();
        case FileOther:
            return modes.GetBinaryMode();
        case FileImage:
        case FileImage5:
            return modes.GetImageMode();
        case FileXml:
            return modes.GetXMLMode();
        case FileDigest:
            return modes.GetDigestMode() == Modes::BINARY_MODE ? modes.GetBinaryMode()
                                                               : modes.GetDigestMode();
        default:
            return Modes::IGNORED;
    }
}

// Returns whether the parameter file has chosen the hash algorithm, so that the caller knows not
// to replace it. Values that are empty in the task leave the configured ones alone.
bool SignatureSettings::ApplyTask(const CTaskDescriptor& task, CSignatureDescriptor& settings,
                                  ISignatureHooks& hooks) const {
    const auto log = [&](const wxString& message) {
        m_core.LogEvent(event::Info, event::Signature, task.document.getSourcefile(), message);
    };
    if (!task.reason.empty()) {
        log(CMsg::Format(msg::ReasonFromTask, task.reason));
        settings.setReason(task.reason);
    }
    if (!task.location.empty()) {
        log(CMsg::Format(msg::LocationFromTask, task.location));
        settings.setLocation(task.location);
    }
    // After the task's reason and location, so the hooks see them and can replace them, but before
    // the two files, which have the last word.
    hooks.AdjustSignatureSettings(&settings);
    ApplyPositions(task, settings);
    return ApplyParameterFile(task, settings);
}

void SignatureSettings::ApplyPositions(const CTaskDescriptor& task, CSignatureDescriptor& settings) const {
    if (!settings.isEmbeddedSignature()) return;
    // The configured page comes first, and a position file may replace it below.
    if (auto* position = m_config.GetDefaultSignaturePosition())
        settings.setFormfieldPage(position->getPagePosition(), position->getPage());
    if (task.signaturePositionFile.empty()) return;
    const platform::Path file = SettingPath(task.signaturePositionFile);
    const platform::SourceFile opened(file.parent_path(), file);
    CFileSignPositionConfig own;
    // Read through the opened file and not by its name again, so that it is the same file even if
    // the name is given to another one meanwhile. A file that can't be read is logged, and the
    // configured position stays.
    if (!opened || !own.loadConfig(opened.content().native())) {
        m_core.LogEvent(event::Error, event::Configuration, task.signaturePositionFile,
                        CMsg::Text(msg::BadAppearance));
        return;
    }
    m_core.LogEvent(event::Info, event::Signature, task.document.getSourcefile(),
                    CMsg::Format(msg::PositionFromTask, own.getName()));
    if (!own.getImage().empty()) {
        // The task holds the opened picture, because the settings only get a path to its content.
        // It has to stay open until the document is signed.
        task.picture = OpenPicture(task, file.parent_path(), own.getImage());
        if (!task.picture)
            m_core.LogEvent(event::Warning, event::Signature, task.document.getSourcefile(),
                            CMsg::Format(msg::PictureNotShown, own.getImage()));
        // An empty name stands for a picture that is not to be shown, and the rest of the position
        // still applies.
        own.setImage(task.picture ? text::fromPath(task.picture->content().native()) : wxString());
    }
    own.assignSignaturPosition(settings);
}

// True when the file chooses the hash algorithm.
bool SignatureSettings::ApplyParameterFile(const CTaskDescriptor& task,
                                           CSignatureDescriptor& settings) const {
    CFileSignSettings own;
    const wxString& source = task.document.getSourcefile();
    // Without a file, or with one that can't be read, the settings stay untouched.
    if (task.parameterFile.empty() || !ReadFileSignSettings(task.parameterFile, own)) return false;
    m_core.LogEvent(event::Info, event::Signature, task.parameterFile, CMsg::Text(msg::TaskParametersRead));
    const auto overridden = [&](unsigned key, const wxString& value) {
        m_core.LogEvent(event::Info, event::Signature, source, CMsg::Format(key, value));
    };

    const wxString hash = own.getSignHashAlgo();
    // A negative result means an unknown algorithm. The settings then keep theirs, and the return
    // value is false even if the file changes something else.
    const bool choosesHash = CSignatureDescriptor::checkSignatureHashAlgo(hash) >= 0;
    if (choosesHash) {
        overridden(msg::HashFromTask, hash);
        settings.setSignatureHashAlgo(hash);
    }
    // An empty text means that the file says nothing about it, so a file can replace a configured
    // reason but not remove it. The same goes for the location and the contact.
    if (!own.getReason().empty()) {
        overridden(msg::ReasonFromTask, own.getReason());
        settings.setReason(own.getReason());
    }
    if (!own.getLocation().empty()) {
        overridden(msg::LocationFromTask, own.getLocation());
        settings.setLocation(own.getLocation());
    }
    // Three values are needed here, because a plain no must be able to override a configured yes.
    // LOCK_DEFAULT leaves the configuration as it is.
    if (own.getLockAfterSign() != CFileSignSettings::LOCK_DEFAULT) {
        const bool lock = own.getLockAfterSign() == CFileSignSettings::LOCK_YES;
        overridden(msg::LockFromTask, CMsg::Text(lock ? msg::Lock : msg::NoLock));
        settings.setLockAfterSign(lock);
    }
    if (own.getIgnorePNGTransparency() != CFileSignSettings::PNG_DEFAULT) {
        const bool ignore = own.getIgnorePNGTransparency() == CFileSignSettings::PNG_YES;
        overridden(msg::TransparencyFromTask, CMsg::Text(ignore ? msg::Yes : msg::No));
        settings.setIgnorePNGTransparency(ignore);
    }
    if (!own.getContactInfo().empty()) {
        overridden(msg::ContactFromTask, own.getContactInfo());
        settings.setContactInfo(own.getContactInfo());
    }
    return choosesHash;
}
