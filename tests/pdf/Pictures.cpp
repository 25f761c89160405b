/*
 * Makes single-colour JPEG pictures with libjpeg and turns a PDF page into pixels with pdftoppm.
 * The Drawing constructor runs that program, reads the PPM it wrote and finds where the pixels
 * begin; at() then looks colours up in those bytes, and near() compares them with some tolerance.
 */
#include "tests/pdf/Pictures.h"

#include <cstdio>

#include <jpeglib.h>

#include <sstream>

#include "tests/lab/Lab.h"
#include "tests/pdf/Samples.h"

namespace samples {

testing::AssertionResult near(const Colour& actual, const Colour& expected) {
    for (int i = 0; i < 3; ++i) {
        // A channel may be off by 25: 230 passes for 255, 229 does not.
        if (std::abs(actual[i] - expected[i]) > 25) {
            return testing::AssertionFailure()
                   << testing::PrintToString(actual) << " instead of " << testing::PrintToString(expected);
        }
    }
    return testing::AssertionSuccess();
}

std::string jpeg(const std::vector<uint8_t>& colour) {
    jpeg_compress_struct info;
    jpeg_error_mgr errors;
    info.err = jpeg_std_error(&errors);
    jpeg_create_compress(&info);
    unsigned char* data = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&info, &data, &size);
    info.image_width = info.image_height = 16;
    info.input_components = static_cast<int>(colour.size());
    info.in_color_space = colour.size() == 1 ? JCS_GRAYSCALE : colour.size() == 3 ? JCS_RGB : JCS_CMYK;
    // The defaults depend on in_color_space, so it has to be set before.
    jpeg_set_defaults(&info);
    jpeg_start_compress(&info, TRUE);
    std::vector<uint8_t> row;
    for (int x = 0; x < 16; ++x) row.insert(row.end(), colour.begin(), colour.end());
    JSAMPROW rows[] = {row.data()};
    for (int y = 0; y < 16; ++y) jpeg_write_scanlines(&info, rows, 1);
    jpeg_finish_compress(&info);
    jpeg_destroy_compress(&info);
    std::string file(reinterpret_cast<char*>(data), size);
    // libjpeg allocated this buffer and leaves freeing it to the caller.
    free(data);
    return file;
}

Drawing::Drawing(const std::string& pdf) {
    EXPECT_EQ(lab::run({"pdftoppm", "-r", "72", "-singlefile", pdf, pdf}).code, 0);
    m_file = read(pdf + ".ppm");
    std::istringstream header(m_file.substr(3, 20));
    header >> m_width >> m_height;
    // The pixels end the file, so counting back avoids measuring the header.
    m_pixels = m_file.size() - static_cast<size_t>(m_width) * m_height * 3;
}

Colour Drawing::at(int x, int y) const {
    // PPM stores the top row first: with a height of 500, y = 170 is row 329.
    const size_t pos = m_pixels + 3 * (static_cast<size_t>(m_height - 1 - y) * m_width + x);
    Colour colour;
    for (int i = 0; i < 3; ++i) colour[i] = static_cast<uint8_t>(m_file[pos + i]);
    return colour;
}

}
