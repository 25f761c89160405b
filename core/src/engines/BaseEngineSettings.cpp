// Which signature each kind of document gets.
#include "apiext/src/SignatureProvider.h"
#include "core/src/appearance/LogoConfiguration.h"
#include "core/src/config/Configuration.h"
#include "core/src/core/IEngineHost.h"
#include "core/src/core/Msg.h"
#include "core/src/engines/BaseEngine.h"
#include "core/src/engines/TaskDescriptor.h"

using cordelapi::core::CSignatureDescriptor;
using Quillmark::Configuration::CSignaturePosition;
using Modes = CSignatureModeDescriptor;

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

// The properties are flags and add up: a visible signature with a time stamp in a PDF file has
// three of them. The S/MIME modes are allowed here too and then lack the PDF flag, so that the
// signature isn't embedded.
int PdfPropertiesOf(int mode) {
    constexpr int pdf = CSignatureDescriptor::PDF, visible = CSignatureDescriptor::VISIBLE,
                  timestamped = CSignatureDescriptor::TIMESTAMPED;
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

// Only the two TIFF modes put the signature into the image. All others mean the same as for any
// other file.
int ImagePropertiesOf(int mode) {
    switch (mode) {
        case Modes::TIFF_EMBEDDED:
            return CSignatureDescriptor::TIFF;
        case Modes::TIFF_EMBEDDED_TIMESTAMP:
            return CSignatureDescriptor::TIFF | CSignatureDescriptor::TIMESTAMPED;
        default:
            return PropertiesOf(mode);
    }
}

// BINARY_MODE sends hash files the way of other files. ModeOf makes the same detour, and the two
// must agree, or a file would be signed by one mode and passed over by another.
int DigestPropertiesOf(const Modes& modes) {
    if (modes.GetDigestMode() == Modes::BINARY_MODE) return PropertiesOf(modes.GetBinaryMode());
    if (modes.GetDigestMode() == Modes::DIGEST_PKCS1) return CSignatureDescriptor::DIGEST;
    return PropertiesOf(modes.GetDigestMode());
}

// False when there is nothing to show.
bool ShowSignature(const CSignaturePosition* position, CSignatureDescriptor& settings) {
    CLogoConfiguration appearance;
    // The order counts: the position is tested before it is used, and the size is known only once
    // the definition is loaded. A definition without width or height has nothing to draw and is
    // refused like one that can't be read.
    if (!position || !appearance.loadConfig(position->getDefinition()) || appearance.getWidth() <= 0 ||
        appearance.getHeight() <= 0)
        return false;
    settings.setFormfieldOrigin(position->getAnchor(), position->getXPosition(), position->getYPosition(),
                                appearance.getWidth(), appearance.getHeight());
    settings.setFormfieldPage(position->getPagePosition(), position->getPage());
    const auto fields = appearance.buildSignatureFormField();
    settings.setFormfields(&fields);
    return true;
}

}

// Fills m_settings anew, one entry for each Kind. SignDocument copies its entry and changes the
// copy, so what a single task asks for doesn't reach the next document.
void CBaseEngine::PrepareDescriptors() {
    const Modes& modes = *m_config->GetSignatureMode();
    const auto& attributes = *m_config->GetPDFSignatureAttributes();

    // Starts from empty entries, so that no reason or time stamp address of an earlier
    // configuration lives on.
    m_settings = {};
    m_settings[Pdf].setProperties(PdfPropertiesOf(modes.GetPDFMode()));
    m_settings[Other].setProperties(PropertiesOf(modes.GetBinaryMode()));
    m_settings[Image].setProperties(ImagePropertiesOf(modes.GetImageMode()));
    // These images share the mode of the others but can't take an embedded signature. With
    // TIFF_EMBEDDED, Image gets a signature inside the file and Image5 an enveloping one.
    m_settings[Image5].setProperties(PropertiesOf(modes.GetImageMode()));
    m_settings[Xml].setProperties(PropertiesOf(modes.GetXMLMode()));
    m_settings[Digest].setProperties(DigestPropertiesOf(modes));
    m_settings[Fixed].setProperties(CSignatureDescriptor::DETACHED);
    // Must follow the properties, since they decide which entries are timestamped.
    for (CSignatureDescriptor& settings : m_settings)
        if (settings.isTimestampedSignature()) settings.setTimestampURL(attributes.GetTimestampURL());

    CSignatureDescriptor& pdf = m_settings[Pdf];
    pdf.setReason(attributes.GetReason());
    pdf.setLocation(attributes.GetLocation());
    pdf.setContactInfo(attributes.GetContact());
    pdf.setLockAfterSign(attributes.IsLockAfterSign());
    pdf.setIgnorePNGTransparency(attributes.isIgnorePNGTransparency());
    // A bad appearance doesn't keep documents from being signed: the error is logged once here,
    // and PDF files get an invisible signature.
    if (pdf.isVisibleSignature() && !ShowSignature(m_config->GetDefaultSignaturePosition(), pdf)) {
        m_core->LogEvent(event::Error, event::Configuration, CMsg::Text(msg::BadAppearance));
        pdf.setProperties(CSignatureDescriptor::PDF);
    }
}

// Gives the index into m_settings. It has to be asked before the document is signed, because
// SignDocument overwrites processingMode with the kind of signature it makes, and a task that no
// longer says SignByFileType is Fixed.
CBaseEngine::Kind CBaseEngine::KindOf(const CTaskDescriptor& task) const {
    if (task.processingMode != SignByFileType) return Fixed;
    switch (task.document.getFiletype()) {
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

// Gives the configured mode, where KindOf gives the entry with its properties. SignDocument needs
// both, as IGNORED, MOVE, COPY and CONVERT_IMAGE can't be told from the properties.
int CBaseEngine::ModeOf(int filetype) const {
    const Modes& modes = *m_config->GetSignatureMode();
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
            // With the digest mode on BINARY_MODE and the binary mode on COPY, a hash file is
            // copied like any other file.
            return modes.GetDigestMode() == Modes::BINARY_MODE ? modes.GetBinaryMode()
                                                               : modes.GetDigestMode();
        // A file type that isn't listed is passed over unsigned, although KindOf would count it as
        // Other.
        default:
            return Modes::IGNORED;
    }
}
