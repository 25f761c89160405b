/*
 * Builds small TIFF files byte by byte and checks how they are read, signed, written and refused.
 * The fixture's make() lays out header, strip and directories in either byte order; the tests load
 * the result, take the data to sign from a page, add a signature, write the file and load it
 * again. Sizes and positions are worked out by hand, so a change to the layout in make() changes
 * the numbers in the tests. Damaged files and the access by number are covered as well.
 */
#include "tiff/Tiff.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "tests/lab/Lab.h"
#include "tiff/TiffJni.h"

namespace {

using platform::Bytes;

// One directory entry as make() writes it. With a payload, the bytes go behind the directory and
// their offset into the entry; otherwise value stands in the entry itself. Nothing checks count
// against the payload, so that tests can make entries that lie.
struct Field {
    uint16_t tag, type;
    uint32_t count;
    std::string payload;  // or an offset as a number
    uint32_t value = 0;
};

// A page with one strip, "strip", whose bytes stand right behind the header.
const Field stripOffset{273, 4, 1, "", 8}, stripLength{279, 4, 1, "", 5};
// The length of 10 takes in the zero that ends the text, as TIFF counts it: nine letters and one
// zero.
const Field width{256, 3, 1, "", 1}, software{305, 2, 10, {"a scanner", 10}};

class Tiff : public testing::Test {
protected:
    void SetUp() override { std::filesystem::create_directory(folder); }
    void TearDown() override { std::filesystem::remove_all(folder); }
    std::string path(const std::string& name) const { return folder / name; }

    // Writes a file with pages of these fields. A next page of 1 leads back to the first.
    std::string make(const std::vector<std::vector<Field>>& pages, bool littleEndian = true,
                     uint32_t next = 0) {
        const CConverter converter(littleEndian);
        // The header takes 8 bytes, "strip" the bytes 8 to 12, and three zeros fill up to 16. The
        // first directory therefore always starts at 16, which other tests use as an address.
        Bytes file(16);
        file[0] = file[1] = littleEndian ? 'I' : 'M';
        converter.WriteUInt16(&file[2], 42);
        std::ranges::copy(platform::bytesOf("strip"), &file[8]);
        // Position of the field that has to point to the next directory: at first byte 4 of the
        // header, later the end of the directory just written.
        size_t link = 4;
        for (const auto& fields : pages) {
            size_t at = file.size();
            converter.WriteUInt32(&file[link], static_cast<uint32_t>(at));
            // 2 bytes for the number of entries, 12 for each entry and 4 for the link to the next
            // page, which stays 0 unless another page follows.
            file.resize(at + 12 * fields.size() + 6);
            converter.WriteUInt16(&file[at], static_cast<uint32_t>(fields.size()));
            at += 2;
            for (const Field& field : fields) {
                converter.WriteUInt16(&file[at], field.tag);
                converter.WriteUInt16(&file[at + 2], field.type);
                converter.WriteUInt32(&file[at + 4], field.count);
                if (!field.payload.empty()) {
                    // The end of the file is noted before the payload is appended there. Positions
                    // are kept as numbers because appending may move the buffer.
                    converter.WriteUInt32(&file[at + 8], static_cast<uint32_t>(file.size()));
                    file.insert(file.end(), field.payload.begin(), field.payload.end());
                } else if (field.type == 3) {
                    // A short value fills the first two of the four bytes. Written as 32 bits it
                    // would end up in the last two with big-endian order.
                    converter.WriteUInt16(&file[at + 8], field.value);
                } else {
                    converter.WriteUInt32(&file[at + 8], field.value);
                }
                at += 12;
            }
            link = at;
        }
        converter.WriteUInt32(&file[link], next == 1 ? 16 : next);
        lab::writeFile(path("made.tif"), file);
        return path("made.tif");
    }

    // The process number in the name keeps test programs that run at the same time out of each
    // other's folder.
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("tiff-" + std::to_string(getpid()));
};

Bytes signedData(CTiff& tiff, uint32_t page = 0) {
    CPieces data;
    EXPECT_EQ(tiff.GetPage(page)->GetDataToSign(data), 0);
    return data.joined();
}

TEST_F(Tiff, WhatIsSignedStaysTheSameInTheSignedFile) {
    // A tag above that of the signature and an entry of unknown type: the first shows where the
    // signature is sorted in, the second that an entry nobody understands is carried along.
    const Field later{50706, 1, 4, "", 1}, odd{60000, 14, 9, "", 7};
    for (bool littleEndian : {true, false}) {
        CTiff tiff(make({{width, software, stripOffset, stripLength, later, odd}, {stripOffset, stripLength}},
                        littleEndian));
        ASSERT_TRUE(tiff.isValid());
        const Bytes data = signedData(tiff);
        // 59 bytes, less than the six entries take up in the file. Offsets change when the file is
        // written anew, so they can't be part of what is signed.
        EXPECT_EQ(data.size(), 3 * 12 + 8 + 10 + 5u);
        EXPECT_EQ(data[littleEndian ? 1 : 0], 1);  // tag 256 as it is stored
        EXPECT_TRUE(platform::textOf(data).ends_with(std::string("a scanner\0strip", 15)));

        tiff.addSignature(Bytes(7, 'S'), 0);
        // An added signature isn't counted in the object it was added to; it shows once the file
        // has been written and loaded again.
        EXPECT_EQ(tiff.getSignatureCount(), 0);
        tiff.writeTo(path("signed.tif"));
        CTiff written(path("signed.tif"));
        EXPECT_EQ(written.getSignatureCount(), 1);
        EXPECT_EQ(signedData(written), data);
        EXPECT_EQ(signedData(written, 1), signedData(tiff, 1));
        CPieces signature;
        EXPECT_EQ(written.getSignature(0, signature), 0);
        EXPECT_EQ(signature.joined(), Bytes(7, 'S'));

        // Directory of 7 entries, text with 2 zeros behind it, signature, strip; then the second page.
        const Bytes file = lab::readFile(path("signed.tif"));
        // 8 bytes of header plus a directory of 7 entries, 7 * 12 + 6, put the first payload at
        // 98. The 24 bytes from there are 12 of text with zeros, 7 of signature and 5 of strip.
        const size_t payloads = 8 + 7 * 12 + 6;
        EXPECT_EQ(platform::textOf(file).substr(payloads, 24),
                  std::string_view("a scanner\0\0\0SSSSSSSstrip", 24));
        EXPECT_EQ(file.size(), payloads + 24 + 2 * 12 + 6 + 5);
        // In the order of tags.
        EXPECT_EQ(file[8 + 2 + 4 * 12 + (littleEndian ? 0 : 1)], CIFD::signatureTag & 0xFF);

        // A new signature takes the place of the old one.
        written.addSignature(Bytes(9, 'T'), 0);
        // Writes over the file it was loaded from, so the old content must stay readable until the
        // new file is complete. The size then grows by 2, from 7 to 9 bytes of signature, which
        // shows that the old one is gone.
        written.writeTo(path("signed.tif"));
        EXPECT_EQ(lab::readFile(path("signed.tif")).size(), file.size() + 2);
    }
}

// Exif data and the like are found by their position in the file.
TEST_F(Tiff, WhatPagesPointToStaysInItsPlace) {
    // Both entries hold 16, the place of the first directory: one with the well-known tag for Exif
    // data, the other with an unknown tag whose type 13 marks it as a pointer.
    const Field exif{34665, 4, 1, "", 16}, subPage{60000, 13, 1, "", 16};
    for (const Field& pointer : {exif, subPage}) {
        CTiff tiff(make({{stripOffset, stripLength}, {software, stripOffset, stripLength, pointer}}));
        const Bytes before = lab::readFile(path("made.tif"));
        size_t size = before.size();
        for (const std::string signature : {"a signature", "another one"}) {
            CTiff page(path("made.tif"));
            page.addSignature(platform::bytesOf(signature), 1);
            page.writeTo(path("made.tif"));

            const Bytes after = lab::readFile(path("made.tif"));
            // Only the 8 bytes of the header may differ, as they lead to the new directories.
            // Everything else keeps its position, and the new parts are appended.
            EXPECT_TRUE(std::equal(before.begin() + 8, before.end(), after.begin() + 8));
            const size_t directories = 2 * 12 + 6 + 5 * 12 + 6;
            // Each round adds 108 bytes: 30 and 66 for the two directories, 11 for the signature
            // and 1 to make its length even. The first signature stays in the file as unused
            // bytes, but is no longer counted.
            EXPECT_EQ(after.size(), size += directories + signature.size() + 1);
            CTiff written(path("made.tif"));
            EXPECT_EQ(written.GetPage(1)->GetEntryByTag(pointer.tag)->GetData(),
                      tiff.GetPage(1)->GetEntryByTag(pointer.tag)->GetData());
            EXPECT_EQ(signedData(written), signedData(tiff));
            EXPECT_EQ(signedData(written, 1), signedData(tiff, 1));
            EXPECT_EQ(written.getSignatureCount(), 1);
            CPieces found;
            EXPECT_EQ(written.getSignature(0, found), 0);
            EXPECT_EQ(platform::textOf(found.joined()), signature);
        }
    }
}

TEST_F(Tiff, DamagedFiles) {
    const std::vector<Field> page{stripOffset, stripLength};
    const auto error = [](const std::string& file) { return CTiff(file).getLastError(); };
    EXPECT_EQ(error(make({page, page})), 0);
    const std::string loop = make({page, page}, true, 1);  // comes back to itself
    std::filesystem::resize_file(loop, UINT32_MAX);        // and there seems to be room for millions of pages
    EXPECT_EQ(error(loop), CTiff::unreadable);
    EXPECT_EQ(error(make({page, page}, true, 50'000)), CTiff::unreadable);  // leads out of the file
    // Many fields, or many pages, that share what stands behind the header
    std::vector<Field> fields(100, {60000, 7, 1'000, "", 8});
    fields.insert(fields.begin(), page.begin(), page.end());
    // The file has 1,246 bytes, so each field with its 1,000 bytes from position 8 fits in by
    // itself. Only the sum of 100,000 gives it away.
    EXPECT_EQ(error(make({fields})), CTiff::unreadable);
    // The same with pages: 100 directories of 30 bytes make a file of 3,016 bytes, and each strip
    // ends at 3,008, but together they claim 300,000.
    EXPECT_EQ(error(make({100, {stripOffset, {279, 4, 1, "", 3'000}}})), CTiff::unreadable);
    EXPECT_EQ(error(path("missing")), CTiff::noTiff);
    std::filesystem::resize_file(path("made.tif"), 1ull << 32);
    EXPECT_EQ(error(path("made.tif")), CTiff::unreadable);

    EXPECT_EQ(CTiff(static_cast<std::istream*>(nullptr)).getLastError(), CTiff::noStream);
    std::ifstream stream(make({page}));
    EXPECT_EQ(CTiff(&stream).getLastError(), 0);

    CTiff letter(path("missing"));
    EXPECT_EQ(letter.GetPage(0), nullptr);
    EXPECT_EQ(letter.getSignatureCount(), -10001);  // the error, marked as followed up
}

TEST_F(Tiff, FileThatIsShortenedMeanwhile) {
    CTiff tiff(make({{stripOffset, stripLength, software}}));
    CPieces data;
    ASSERT_EQ(tiff.GetPage(0)->GetDataToSign(data), 0);
    EXPECT_FALSE(data.digest(platform::HashAlg::sha256).empty());
    // Cuts the file within the strip, which stands at 8 to 12. The pieces refer to the file and
    // don't hold its bytes, so the digest that worked before now comes back empty.
    std::filesystem::resize_file(path("made.tif"), 10);
    EXPECT_TRUE(data.digest(platform::HashAlg::sha256).empty());
    EXPECT_THROW(tiff.writeTo(path("out.tif")), std::runtime_error);
    EXPECT_FALSE(std::filesystem::exists(path("out.tif")));
}

TEST_F(Tiff, PagesThatCannotBeSigned) {
    const Field tileOffset{324, 4, 1, "", 8}, tileLength{325, 4, 1, "", 5};
    const Field shortOffset{273, 3, 1, "", 8}, shortLength{279, 3, 1, "", 5}, farLength{279, 4, 1, "", 5'000};
    const Field twoLengths{279, 3, 2, "", 5}, exif{34665, 4, 1, "", 16};
    const Field farText{305, 2, 100'000, "x"};
    // damaged throws as soon as the data to sign is asked for, noImageData returns an error code
    // instead. notWritable gives its data without complaint and fails only when the file is
    // written.
    enum Result { fine, noImageData, damaged, notWritable };
    struct {
        std::vector<Field> fields;
        Result result;
    } pages[] = {
        {{stripOffset, stripLength}, fine},
        {{stripOffset, shortLength}, fine},
        {{tileOffset, tileLength}, fine},
        {{stripOffset}, noImageData},
        {{stripOffset, stripLength, tileOffset, tileLength}, noImageData},
        {{stripOffset, tileLength}, damaged},
        {{stripOffset, twoLengths}, damaged},
        {{stripOffset, farLength}, damaged},
        {{stripOffset, stripLength, farText}, damaged},
        {{shortOffset, stripLength}, notWritable},
        {{shortOffset, stripLength, exif}, notWritable},
    };
    int row = 0;
    for (const auto& [fields, result] : pages) {
        SCOPED_TRACE(row++);
        CTiff tiff(make({fields}));
        ASSERT_TRUE(tiff.isValid());
        CPieces data;
        if (result == damaged)
            EXPECT_THROW(tiff.GetPage(0)->GetDataToSign(data), std::runtime_error);
        else
            EXPECT_EQ(tiff.GetPage(0)->GetDataToSign(data), result == noImageData ? -10202 : 0);
        if (result == fine)
            EXPECT_NO_THROW(tiff.writeTo(path("out.tif")));
        else
            EXPECT_THROW(tiff.writeTo(path("out.tif")), std::runtime_error);
        // Removing succeeds only if there was a file, so this also checks that a failed writeTo
        // leaves nothing behind, and clears the way for the next row.
        EXPECT_EQ(std::filesystem::remove(path("out.tif")), result == fine);
    }
}

TEST_F(Tiff, FilesByNumber) {
    const Field signature{CIFD::signatureTag, 7, 5, "SSSSS"};
    const std::string file = make({{stripOffset, stripLength, signature}});
    EXPECT_EQ(CTiffJni::load(file), 1);
    // A file that can't be loaded gets a number too, as its error is asked for by that number. It
    // has to be released like the others.
    EXPECT_EQ(CTiffJni::load(path("missing")), 2);
    EXPECT_TRUE(CTiffJni::isValid(1));
    EXPECT_EQ(CTiffJni::getSignedPageCount(1), 1);
    EXPECT_EQ(CTiffJni::getSignature(1, 0), Bytes(5, 'S'));
    EXPECT_EQ(platform::textOf(CTiffJni::getSignedData(1, 0)), "strip");
    EXPECT_TRUE(CTiffJni::getSignature(1, 1).empty());
    EXPECT_FALSE(CTiffJni::isValid(2));
    EXPECT_EQ(CTiffJni::getLastError(2), CTiff::noTiff);
    EXPECT_EQ(CTiffJni::getSignedPageCount(3), -1);

    CTiffJni::cleanup(1);
    // The number 1 isn't given out again while 2 is still in use. Once all are released, counting
    // starts at 1 again, and the last cleanup leaves it that way for whoever loads next.
    EXPECT_EQ(CTiffJni::load(file), 3);
    CTiffJni::cleanup(3);
    CTiffJni::cleanup(2);
    EXPECT_EQ(CTiffJni::load(file), 1);
    CTiffJni::cleanup(1);
}

}
