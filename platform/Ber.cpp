/*
 * Cuts one element after the other off the front of a view; what it returns points into the
 * caller's data, which must outlive it.
 */
#include "platform/Ber.h"

namespace platform::ber {

std::optional<Element> Walk::next() {
    if (rest_.size() < 2 || (rest_[0] & 0x1F) == 0x1F || depth_ > 40) return {};
    Element element{rest_[0], {}, {}};
    size_t head = 2, length = rest_[1];
    if (length == 0x80) {  // up to an end mark: step over the elements inside
        Walk inside(rest_.subspan(2), depth_ + 1);
        while (inside.tag() != 0) {
            if (!inside.next()) return {};
        }
        if (inside.rest_.size() < 2 || inside.rest_[1] != 0) return {};
        // 30 80 02 01 05 00 00: of 7 octets, 2 of head and 2 of end mark leave 3 as content.
        length = rest_.size() - 2 - inside.rest_.size();
        element.content = rest_.subspan(2, length);
        element.whole = rest_.first(2 + length + 2);
    } else {
        if (length > 0x80) {
            size_t octets = length & 0x7F;
            if (octets > 4 || rest_.size() < head + octets) return {};
            // Most significant octet first: 82 01 00 gives 256.
            for (length = 0; octets; octets--) length = length << 8 | rest_[head++];
        }
        // head never exceeds the size here, so the subtraction can't wrap.
        if (length > rest_.size() - head) return {};
        element.content = rest_.subspan(head, length);
        element.whole = rest_.first(head + length);
    }
    rest_ = rest_.subspan(element.whole.size());
    return element;
}

}
