/*
 * Checks how a document's path is turned into its name, its type and the places it can be moved
 * to. Document builds a descriptor with fixed output, backup and error folders and runs a path
 * through processFilename; the tests then read the derived values from the getters. No file is
 * touched, as the paths are plain text.
 */
#include "core/src/vocabulary/TaskDescriptor.h"

#include <gtest/gtest.h>

#include "apiext/src/SignatureDescriptor.h"

namespace {

TaskDocumentDescriptor Document(const wxString& path, const wxString& in = "/in") {
    TaskDocumentDescriptor document;
    document.setSourcedir(in);
    document.setDestdir("/out/");  // with and without the last separator
    document.setBackupdir("/bak");
    document.setErrordir("/err/");
    document.processFilename(path);
    return document;
}

}

TEST(TaskDocument, FilesKeepTheirPlaceBelowTheInputFolder) {
    // Taking "/in" off the document's folder "/in/sub" leaves the offset "/sub/", which is put
    // between each target folder and the name. The extension starts after the last dot.
    const auto deep = Document("/in/sub/a.b.pdf");
    EXPECT_EQ(deep.getFilename(), "a.b.pdf");
    EXPECT_EQ(deep.getExtension(), "pdf");
    EXPECT_EQ(deep.getDocumentdir(), "/in/sub");
    EXPECT_EQ(deep.getPathoffset(), "/sub/");
    EXPECT_EQ(deep.getDestfile(), "/out/sub/a.b.pdf");
    EXPECT_EQ(deep.getBackupfile(), "/bak/sub/a.b.pdf");
    EXPECT_EQ(deep.getErrorfile(), "/err/sub/a.b.pdf");

    EXPECT_EQ(Document("/in/a.pdf", "/in/").getDestfile(), "/out/a.pdf");
    // Not below the input folder, though its name begins alike.
    EXPECT_EQ(Document("/input/sub/a.pdf").getDestfile(), "/out/a.pdf");
    // A backslash is an ordinary character of a file name here.
    EXPECT_EQ(Document("/in/a\\b.pdf").getDestfile(), "/out/a\\b.pdf");

    // Without any folders set, the destination is the document's own path.
    TaskDocumentDescriptor bare;
    bare.processFilename("/x/a.pdf");
    EXPECT_EQ(bare.getDestfile(), "/x/a.pdf");
}

TEST(TaskDocument, FileTypeByName) {
    // The extension decides regardless of case, but a leading dot comes first: ".a.pdf" is hidden
    // and not a PDF.
    const std::pair<const char*, int> cases[] = {
        {"a.PDF", FilePdf},    {"a.Tiff", FileImage},   {"a.jpg", FileImage},
        {"a.xml", FileXml},    {"a.dig", FileDigest},   {"a.txt", FileOther},
        {"readme", FileOther}, {".params", FileHidden}, {".a.pdf", FileHidden},
    };
    for (const auto& [name, type] : cases)
        EXPECT_EQ(Document("/in/" + wxString(name)).getFiletype(), type) << name;
}

TEST(TaskDocument, SignatureFileBesideTheDocument) {
    using Descriptor = cordelapi::core::CSignatureDescriptor;
    const auto document = Document("/in/invoice.pdf");
    const std::pair<int, const char*> cases[] = {{Descriptor::DETACHED, "invoice.pdf.p7s"},
                                                 {Descriptor::ENVELOPED, "invoice.pdf.p7m"},
                                                 {Descriptor::TIMESTAMPED, "invoice.pdf.tsr"},
                                                 {Descriptor::DIGEST, "invoice.pdf.sig"}};
    // A new descriptor in each turn keeps the previous kind from carrying over.
    for (const auto& [kind, name] : cases) {
        Descriptor settings;
        settings.setProperties(kind);
        // The ending is added to the whole name, so ".pdf" stays, and the result has no folder.
        EXPECT_EQ(document.getSigfileName(&settings), name);
    }
}
