"""Takes a signed TIFF file apart: each page's signature and the bytes that it covers.

Usage: page_data.py FILE, which writes FILE.0.p7s and FILE.0.data, FILE.1.p7s ...
"""
import struct
import sys

SIZES = {1: 1, 2: 1, 3: 2, 4: 4, 5: 8, 6: 1, 7: 1, 8: 2, 9: 4, 10: 8, 11: 4, 12: 8}
IMAGE = {273: 279, 324: 325}  # positions and lengths of strips or tiles
SIGNATURE = 50571

path = sys.argv[1]
file = open(path, "rb").read()
order = "<" if file[:2] == b"II" else ">"


def read(form, at):
    return struct.unpack_from(order + form, file, at)


def page_parts(directory):
    fields, inline, external = {}, b"", b""
    for at in range(directory + 2, directory + 2 + 12 * read("H", directory)[0], 12):
        tag, kind, count = read("HHI", at)
        size = count * SIZES[kind]
        start = at + 8 if size <= 4 else read("I", at + 8)[0]
        value = file[start:start + size]
        assert len(value) == size
        fields[tag] = (kind, count, value)
        if tag in IMAGE or tag in IMAGE.values() or SIGNATURE <= tag <= SIGNATURE + 2:
            continue
        inline += file[at:at + 8]
        if size <= 4:
            inline += value.ljust(4, b"\0")
        else:
            external += value

    def numbers(tag):
        kind, count, value = fields[tag]
        return struct.unpack(order + str(count) + {3: "H", 4: "I"}[kind], value)

    (positions,) = fields.keys() & IMAGE.keys()
    image = b"".join(file[p:p + n] for p, n in zip(numbers(positions), numbers(IMAGE[positions])))
    return fields[SIGNATURE][2], inline + external + image


directory, page = read("I", 4)[0], 0
while directory:
    for part, ending in zip(page_parts(directory), ("p7s", "data")):
        open(f"{path}.{page}.{ending}", "wb").write(part)
    directory = read("I", directory + 2 + 12 * read("H", directory)[0])[0]
    page += 1
