/*
 * Agrees with a card on session keys by PACE, starting from its CAN, and protects what follows.
 * InitPACE leaves the work to a reader that can do it; otherwise agreeOnKeys goes through the
 * steps with OpenPACE's functions, one exchange() per message, and hands the finished context to a
 * PaceChannel, which encrypts, authenticates and counts in it. The steps build on each other
 * inside that one context, so their order is fixed. Failures travel as null buffers, which
 * viewOf() turns into empty views.
 */
#include "crypto-ssl/cards/Pace.h"

#include <eac/eac.h>
#include <eac/pace.h>

#include <algorithm>
#include <cstdlib>

#include "crypto-ssl/cards/ModuleLog.h"
#include "der/Asn1.h"
#include "platform/Ssl.h"

namespace CordelCryptoSSL {

namespace {

using platform::joined, platform::ssl::Owned;
using Buffer = Owned<BUF_MEM, BUF_MEM_free>;  // wiped when it goes
using Context = Owned<EAC_CTX, EAC_CTX_clear_free>;
using Secret = Owned<PACE_SEC, PACE_SEC_clear_free>;

constexpr size_t block = 16;

// What all these cards say of their PACE: id-PACE-ECDH-GM-AES-CBC-CMAC-256 on NIST P-256.
constexpr uint8_t cardAccess[] = {0x31, 0x14, 0x30, 0x12, 0x06, 0x0A, 0x04, 0x00, 0x7F, 0x00, 0x07,
                                  0x02, 0x02, 0x04, 0x02, 0x04, 0x02, 0x01, 0x02, 0x02, 0x01, 0x0C};
const Bytes chooseCAN{0x83, 0x01, 0x02, 0x84, 0x01, 0x0C, 0x80, 0x0A, 0x04,
                      0x00, 0x7F, 0x00, 0x07, 0x02, 0x02, 0x04, 0x02, 0x04};

Buffer bufferOf(ByteView bytes) {
    Buffer buffer(BUF_MEM_new());
    if (!buffer || BUF_MEM_grow(buffer.get(), bytes.size()) != bytes.size()) return nullptr;
    std::ranges::copy(bytes, reinterpret_cast<uint8_t*>(buffer->data));
    return buffer;
}

ByteView viewOf(const Buffer& buffer) {
    if (!buffer) return {};
    return {reinterpret_cast<const uint8_t*>(buffer->data), buffer->length};
}

// The element with this identifier in a list.
CASN1::Cursor find(ByteView list, uint8_t identifier) {
    CASN1::Cursor at(list);
    while (at && at.identifier() != identifier && at.next()) {
    }
    // When nothing matched, the loop can end with the cursor on another element, hence the second
    // look at the identifier.
    return at.identifier() == identifier ? at : CASN1::Cursor();
}

// Commands and answers under the keys that PACE has brought.
class PaceChannel : public SecureChannel {
public:
    explicit PaceChannel(Context context) : m_context(std::move(context)) {}

    bool protects(const Apdu&) const override { return true; }

    Apdu protect(const Apdu& plain) override {
        const Bytes header{0x0C, plain.ins, plain.p1, plain.p2};
        Bytes data, expected;
        // Counted first, because encryption and checksum both depend on the current value.
        EAC_increment_ssc(m_context.get());
        if (!plain.data.empty()) {
            // 20 octets are padded to 32 and go out as 33, with the 0x01 in front that says they
            // are padded.
            const Buffer padded = pad(plain.data);
            const Buffer encrypted(padded ? EAC_encrypt(m_context.get(), padded.get()) : nullptr);
            if (!encrypted) return {};
            data = CASN1::encodeElement(0x87, {Bytes{0x01}, viewOf(encrypted)});
        }
        // Only signatures are told how much they may answer.
        if (plain.ins == 0x2A && plain.le) expected = {0x97, 0x02, 0x00, 0x00};

        const Buffer paddedHeader = pad(header);
        // Made while the counter still has the command's value. A null paddedHeader only gives an
        // empty view here and is caught in the next line.
        const Buffer mac = authenticate(joined({viewOf(paddedHeader), data, expected}));
        if (!paddedHeader || !mac) return {};
        // open() does not count, so it has to happen here, and after the command's checksum.
        EAC_increment_ssc(m_context.get());  // the answer counts as well
        return {header[0],
                header[1],
                header[2],
                header[3],
                joined({data, expected, CASN1::encodeElement(0x8E, {viewOf(mac)})}),
                0,
                plain.lengths};
    }

    std::optional<Answer> open(const Answer& answer) override {
        if (answer.data.empty()) return answer;  // only a status, as for commands that the card refuses
        const ByteView data = answer.data;
        const CASN1::Cursor encrypted = find(data, 0x87), status = find(data, 0x99), mac = find(data, 0x8E);
        if (!mac) return fail("checksum");
        const Buffer checksum = authenticate(data.first(mac.data() - data.data()));
        if (!std::ranges::equal(viewOf(checksum), mac.content())) return fail("checksum");
        // The status outside the protection has to agree with the one under the checksum: 0x9000
        // must find the octets 90 00 in element 0x99.
        const Bytes expected{static_cast<uint8_t>(answer.status >> 8), static_cast<uint8_t>(answer.status)};
        if (status && !std::ranges::equal(status.content(), expected)) return fail("status");

        Answer plain{{}, answer.status};
        if (!encrypted) return plain;
        const ByteView content = encrypted.content();  // how it is padded, and the data
        // One octet and whole blocks: 33 % 16 = 1 passes. An empty element gives 0 and fails
        // before content[0] is read.
        if (content.size() % block != 1 || content[0] != 0x01) return fail("padding");
        const Buffer input = bufferOf(content.subspan(1));
        const Buffer padded(input ? EAC_decrypt(m_context.get(), input.get()) : nullptr);
        const Buffer opened(padded ? EAC_remove_iso_pad(padded.get()) : nullptr);
        if (!opened) return fail("padding");
        plain.data.assign(viewOf(opened).begin(), viewOf(opened).end());
        return plain;
    }

private:
    static std::nullopt_t fail(const char* what) {
        WriteModuleLog(2, "Protected answer of the card refused because of its ", what);
        return std::nullopt;
    }

    Buffer pad(ByteView data) const {
        const Buffer plain = bufferOf(data);
        return Buffer(plain ? EAC_add_iso_pad(m_context.get(), plain.get()) : nullptr);
    }

    Buffer authenticate(ByteView data) const {
        // Whole blocks go in as they are: a command with neither data nor 0x97 is just the padded
        // header, 16 octets. With 20 octets of data it is 16 + 35 = 51, padded to 64.
        const Buffer input = data.size() % block ? pad(data) : bufferOf(data);
        return Buffer(input ? EAC_authenticate(m_context.get(), input.get()) : nullptr);
    }

    // Only the pointer is const; protect() moves the counter inside.
    const Context m_context;
};

// One message of the key agreement. What is sent has the number before that of the answer; the first sends
// nothing. Null: the card refuses or answers something else.
Buffer exchange(CSC_Profile_Base& card, uint8_t answerTag, const Buffer& own = nullptr, bool isLast = false) {
    // For the answer 0x82 this sends 0x81, for 0x84 it sends 0x83 and for 0x86 it sends 0x85. A
    // null `own` leaves 0x7C empty.
    const Bytes object = own ? CASN1::encodeElement(answerTag - 1, {viewOf(own)}) : Bytes();
    const uint8_t cla = isLast ? 0x00 : 0x10;  // more follow
    const auto answer = card.SendToCard(
        {cla, 0x86, 0x00, 0x00, CASN1::encodeElement(0x7C, {object}), 0, Apdu::extendedLengths});
    if (!answer || !answer->ok()) return nullptr;
    const ByteView content = find(find(answer->data, 0x7C).content(), answerTag).content();
    return content.empty() ? nullptr : bufferOf(content);
}

CardResult agreeOnKeys(CSC_Profile_Base& card, const std::string& can) {
    [[maybe_unused]] static const bool isReady = (EAC_init(), true);  // once for the process

    const Secret secret(PACE_SEC_new(can.data(), can.size(), PACE_CAN));
    Context context(EAC_CTX_new());
    EAC_CTX* const pace = context.get();
    if (!secret || !pace || !EAC_CTX_init_ef_cardaccess(cardAccess, sizeof cardAccess, pace))
        return SC_CMD_PACE_INIT_FAILED;
    const auto failed = [](int step) {
        const std::string name = "CSC_Profile_CardOS60::InitPACE." + std::to_string(step) + " Result";
        return LeaveWithResult(name.c_str(), SC_CMD_PACE_INIT_FAILED);
    };

    const auto chosen = card.SendToCard({0x00, 0x22, 0xC1, 0xA4, chooseCAN});
    if (!chosen || !chosen->ok()) return failed(1);
    const Buffer nonce = exchange(card, 0x80);
    if (!nonce) return failed(2);
    // Decrypted with a key made from the CAN, and without any check: a wrong CAN gives just
    // another nonce here and shows only when the tokens are exchanged at the end.
    if (!PACE_STEP2_dec_nonce(pace, secret.get(), nonce.get())) return failed(3);

    const Buffer cardMapping = exchange(card, 0x82, Buffer(PACE_STEP3A_generate_mapping_data(pace)));
    if (!cardMapping) return failed(4);
    if (!PACE_STEP3A_map_generator(pace, cardMapping.get())) return failed(5);
    const Buffer cardKey = exchange(card, 0x84, Buffer(PACE_STEP3B_generate_ephemeral_key(pace)));
    if (!cardKey) return failed(6);
    if (!PACE_STEP3B_compute_shared_secret(pace, cardKey.get())) return failed(7);
    if (!PACE_STEP3C_derive_keys(pace)) return failed(8);

    const Buffer cardToken =
        exchange(card, 0x86, Buffer(PACE_STEP3D_compute_authentication_token(pace, cardKey.get())), true);
    if (!cardToken) return failed(9);
    // Only 1 means that the card's token fits the keys derived here. The second call then selects
    // the PACE keys for the encryption and the checksums of the channel.
    if (PACE_STEP3D_verify_authentication_token(pace, cardToken.get()) != 1 ||
        EAC_CTX_set_encryption_ctx(pace, EAC_ID_PACE) != 1)
        return SC_CMD_PACE_INIT_FAILED;
    // Set only after the last check. The context changes owner here, with its keys and its
    // counter, so it lives as long as the channel.
    card.channel = std::make_unique<PaceChannel>(std::move(context));
    return SC_OK;
}

// The reader does it, and protects what goes through it from then on.
CardResult agreeInReader(CSC_Profile_Base& card, uint32_t code, const std::string& can) {
    constexpr size_t canLength = 6;
    const bool isGiven = can.size() == canLength;  // else the reader asks on its own keys
    // The second octet counts what follows the third: five fixed octets and the CAN, so 11 with a
    // CAN of six digits and 5 without. The fixed ones are the last two here, the CAN's length and
    // the two zeros at the end.
    Bytes request{0x02, static_cast<uint8_t>(5 + (isGiven ? canLength : 0)), 0x00, 0x02, 0x00};
    request.push_back(isGiven ? canLength : 0);
    if (isGiven) request.insert(request.end(), can.begin(), can.end());
    request.insert(request.end(), 2, 0x00);

    const auto answer = card.link()->control(code, request);
    // Begins with the reader's result in four octets.
    const bool isDone =
        answer && answer->size() >= 4 && std::ranges::count(ByteView(*answer).first(4), 0) == 4;
    if (answer && !isDone) WriteModuleLogHex(2, "PACE in the reader failed", *answer);
    return isDone ? SC_OK : SC_CMD_PACE_INIT_FAILED;
}

std::string_view withoutSpaces(std::string_view text) {
    const size_t first = text.find_first_not_of(' ');
    return first == text.npos ? "" : text.substr(first, text.find_last_not_of(' ') - first + 1);
}

}

bool InitPACE(CSC_Profile_Base& card, std::string can) {
    const ModuleLogScope scope("CSC_Profile_CardOS60::InitPACE");
    if (!card.link()) return false;
    if (can.empty()) can = GetCachedCAN(card.GetCardNum());

    const uint32_t inReader = card.readerFeatures().executePace;
    // An earlier channel belongs to old keys and must not stand while new ones are agreed on in
    // plain commands.
    if (!inReader) card.channel.reset();
    card.SCSelectMF();
    // With neither a capable reader nor a CAN nothing is agreed on, yet the result is SC_OK. True
    // from InitPACE therefore does not mean that there is a channel.
    const CardResult result = inReader      ? agreeInReader(card, inReader, can)
                              : can.empty() ? SC_OK
                                            : agreeOnKeys(card, can);
    card.isProtectedByReader = inReader && result == SC_OK;
    return LeaveWithResult("CSC_Profile_CardOS60::InitPACE Result", result) == SC_OK;
}

bool IsPACEReader(const CSC_Profile_Base& card, bool restricted) {
    if (!card.readerFeatures().hasPACE()) return false;
    const std::string reader = card.GetReaderSystemName();
    // A reader without a name passes even when restricted. Only the beginning is compared, so
    // whatever the system appends to the model name does not matter.
    return !restricted || reader.empty() || reader.starts_with("REINER SCT cyberJack RFID komfort") ||
           reader.starts_with("REINER SCT cyberJack RFID standard");
}

std::string GetCachedCAN(std::string_view cardNumber) {
    const char* const cache = std::getenv("PACE_CANCACHE");
    // Entries are NUMBER=CAN, separated by commas, and the first match counts. With "12=111111, 34
    // = 222222" and card number 34, the first entry is skipped, " 34 " is trimmed and matches, and
    // "222222" is returned.
    for (std::string_view rest = cache ? cache : ""; !rest.empty();) {
        const std::string_view entry = rest.substr(0, rest.find(','));
        // No comma follows the last entry, so size + 1 would go one past the end there.
        rest.remove_prefix(std::min(rest.size(), entry.size() + 1));
        const size_t equals = entry.find('=');
        if (equals == entry.npos || withoutSpaces(entry.substr(0, equals)) != cardNumber) continue;
        const std::string_view can = entry.substr(equals + 1);
        // Whatever follows a second equals sign is cut off.
        return std::string(withoutSpaces(can.substr(0, can.find('='))));
    }
    return {};
}

}
