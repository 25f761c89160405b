/*
 * Keeps the certificates of a folder in memory, at positions that never shift, and finds them by
 * subject. openAt() shares one store per folder and lets refresh() compare the files with what was
 * read last. Changed files pass through readFile(), which picks one certificate per file, to
 * put(), which fills the slot and the subject index. Private keys and revocation lists are not
 * kept from that reading: key() and visitCrls() read their files again. mutex_ guards the lists,
 * while each entry has a mutex of its own for its key.
 */
#include <openssl/pem.h>
#include <openssl/x509v3.h>
#include <strings.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <mutex>

#include "platform/Ber.h"
#include "platform/Files.h"
#include "platform/Log.h"
#include "platform/PrivateKey.h"
#include "platform/RevocationList.h"

namespace platform {

namespace {

const Logger logger("platform.CertStore");

using namespace std::chrono_literals;

// Different names may share a hash, so a lookup must compare the names as well.
unsigned long hashOf(const X509_NAME* name) {
    return X509_NAME_hash_ex(name, nullptr, nullptr, nullptr);
}

// Decoding a whole certificate takes a hundred times as long, and of the system's roots hardly one is needed.
ssl::Name subjectOf(ByteView cert) {
    auto outer = ber::Walk(cert).next(ber::sequence);
    auto body = outer ? ber::Walk(outer->content).next(ber::sequence) : std::nullopt;
    if (!body) return nullptr;
    ber::Walk walk(body->content);
    // Certificates of version 1 leave it out; the walk then stays at the serial number, and the
    // four steps below still fit.
    walk.next(ber::context0);                 // version
    for (int i = 0; i < 4; i++) walk.next();  // serial number, algorithm, issuer, validity
    auto subject = walk.next(ber::sequence);
    return subject ? ssl::name(subject->whole) : nullptr;
}

// What one file holds: PEM blocks of certificates, keys and revocation lists, or a bare DER certificate or
// list.
struct Contents {
    std::vector<Bytes> certs, crls;
    bool key = false;
};

Contents contentsOf(ByteView data) {
    Contents contents;
    // 0x30 is the tag of a SEQUENCE, with which both bare forms begin. What doesn't read as a list
    // goes among the certificates, where readFile() drops it if it can't be decoded.
    if (!data.empty() && data[0] == 0x30) {
        (RevocationList::read(data) ? contents.crls : contents.certs).emplace_back(data.begin(), data.end());
        return contents;
    }
    ssl::Io io(BIO_new_mem_buf(data.data(), static_cast<int>(data.size())));
    char *name = nullptr, *header = nullptr;
    unsigned char* der = nullptr;
    long size = 0;
    // Each round allocates all three buffers anew, so they are freed at its end, whatever the kind
    // of block.
    while (PEM_read_bio(io.get(), &name, &header, &der, &size) == 1) {
        std::string_view kind(name);
        if (kind == PEM_STRING_X509 || kind == PEM_STRING_X509_OLD)
            contents.certs.emplace_back(der, der + size);
        if (kind == PEM_STRING_X509_CRL) contents.crls.emplace_back(der, der + size);
        // Matches "RSA PRIVATE KEY" and "ENCRYPTED PRIVATE KEY" too. Only the presence of a key is
        // noted, and its octets are wiped below.
        if (kind.ends_with("PRIVATE KEY")) contents.key = true;
        OPENSSL_cleanse(der, static_cast<size_t>(size));
        OPENSSL_free(name);
        OPENSSL_free(header);
        OPENSSL_free(der);
    }
    return contents;
}

}

// The constant members can be read without a lock by whoever holds the entry. A changed file gets
// a new Entry instead of new values in the old one, so an unlocked key doesn't carry over to a
// changed certificate.
struct CertStore::Entry {
    Entry(Bytes bytes, ssl::Name name, Path key = {})
        : der(std::move(bytes)), subject(std::move(name)), keyFile(std::move(key)) {}

    const Bytes der;
    const ssl::Name subject;
    const Path keyFile;  // empty: no key

    std::mutex mutex;  // held while the PIN is asked for, so that nobody asks twice
    std::shared_ptr<PrivateKey> key;
};

struct CertStore::File {
    // -1 stands for a file that has not been read yet or is gone, so one that comes back is read
    // again.
    int64_t changed = -1;  // also when its access rights were mended
    uint64_t size = 0;
    std::optional<size_t> position;  // stays, even while the file is away
    struct List {
        ssl::Name issuer;
        FileTime thisUpdate;
    };
    std::vector<List> crls;  // in the order of the file
};

std::shared_ptr<CertStore> CertStore::open(std::string_view name, Place place) {
    static constexpr std::array names = {"MY", "CA", "ROOT", "ADDRESSBOOK"};
    auto known = std::ranges::find_if(names, [&](const char* candidate) {
        return name.size() == strlen(candidate) && strncasecmp(name.data(), candidate, name.size()) == 0;
    });
    if (known == names.end()) return nullptr;
    std::string_view store = *known;
    // The machine's stores have no folder: "ROOT" consists of the system's roots alone, and "CA"
    // is empty.
    bool machine = place == Place::machine;
    if (machine && store != "ROOT" && store != "CA") return nullptr;
    return openAt(machine ? std::filesystem::path() : storeRoot() / store, store == "ROOT");
}

std::shared_ptr<CertStore> CertStore::openFolder(const std::filesystem::path& folder) {
    return openAt(folder, false);
}

std::shared_ptr<CertStore> CertStore::openAt(const std::filesystem::path& folder, bool withSystemRoots) {
    static std::mutex mutex;
    static std::map<std::pair<std::filesystem::path, bool>, std::shared_ptr<CertStore>> stores;
    std::shared_ptr<CertStore> result;
    {
        std::lock_guard lock(mutex);
        std::shared_ptr<CertStore>& slot = stores[{folder, withSystemRoots}];
        // The constructor reads the folder under this lock, so two threads that open a store first
        // don't both read it. Stores are never removed from the map, which is why positions hold
        // for the life of the process.
        if (!slot) slot = std::make_shared<CertStore>(folder, withSystemRoots);
        result = slot;
    }
    return result->refresh() ? result : nullptr;
}

CertStore::CertStore(std::filesystem::path folder, bool withSystemRoots) : folder_(std::move(folder)) {
    // A failure is not lost here: folderTime_ stays -1, and openAt() calls refresh() again and
    // answers with null.
    refresh();
    if (withSystemRoots) addSystemRoots();
}

CertStore::~CertStore() = default;

// Looks at the folder at every opening, at the single files (which may be rewritten in place) once a second.
bool CertStore::refresh() {
    // Without a folder there are only system roots, and they are read once.
    if (folder_.empty()) return true;
    std::optional<FileFacts> facts = fileFacts(folder_);
    // A missing folder counts as time 0, which differs from the -1 that forces a reading.
    int64_t folderTime = facts ? facts->modifiedNanoseconds : 0;
    auto now = std::chrono::steady_clock::now();
    {
        std::shared_lock lock(mutex_);
        // Both must hold: the folder's time shows files that came or went, but not one rewritten
        // in place.
        if (folderTime == folderTime_ && now - filesChecked_ < 1s) return true;
    }
    std::unique_lock lock(mutex_);
    std::error_code error;
    std::filesystem::directory_iterator probe(folder_, error);
    // A missing folder goes on with an empty list, which turns the entries of its files into
    // holes. One that can't be read leaves the entries as they were.
    if (error && error != std::errc::no_such_file_or_directory) {
        logger.warn("cannot read certificate store ", folder_.string(), ": ", error.message());
        return false;
    }
    std::vector<Path> present = error ? std::vector<Path>() : listFolder(folder_, Listing::files);
    for (auto& [path, file] : files_) {
        // The binary search relies on listFolder() returning the paths in order.
        if (file.changed == -1 || std::ranges::binary_search(present, path)) continue;
        file.changed = -1;
        file.crls.clear();
        ++changes_;
        // Leaves a hole. The File stays in files_ with its position, so a file that returns gets
        // its old place.
        put(file, nullptr);
    }
    for (const Path& path : present) {
        std::optional<FileFacts> now = fileFacts(path);
        File& file = files_[path];
        // A file may vanish between the listing and this look; it is then left for a later
        // refresh.
        if (!now || (now->changedNanoseconds == file.changed && now->size == file.size)) continue;
        file.changed = now->changedNanoseconds;
        file.size = now->size;
        ++changes_;
        readFile(path, file);
    }
    // A folder's time is coarse: a change right after this reading could leave it as it is.
    bool settled = time(nullptr) > folderTime / 1'000'000'000 + 1;
    // A folder changed in second 100 counts as settled from second 102 on. Until then -1 makes the
    // next opening read again.
    folderTime_ = settled ? folderTime : -1;
    filesChecked_ = now;
    return true;
}

void CertStore::readFile(const std::filesystem::path& path, File& file) {
    std::optional<Bytes> data = platform::readFile(path);
    Contents contents = data ? contentsOf(*data) : Contents();
    file.crls.clear();
    for (const Bytes& der : contents.crls) {
        // A list that can't be read still takes its place, with a null issuer, because visitCrls()
        // finds lists by their index in the file.
        const auto list = RevocationList::read(der);
        file.crls.push_back(
            {list ? ssl::name(list->issuer()) : nullptr, list ? list->thisUpdate() : FileTime()});
    }
    std::vector<std::shared_ptr<X509>> certs;
    for (const Bytes& der : contents.certs) {
        if (auto cert = ssl::cert(der)) certs.push_back(std::move(cert));
    }
    // A key's file may bring the chain along, and another key for encryption. The entry is a certificate that
    // has issued none of the others, if possible one for signatures.
    std::ranges::stable_partition(certs, [](const auto& cert) { return ssl::isForSignatures(cert.get()); });
    // With a signer, its CA and the root in one file, the CA has issued the signer and the root
    // the CA, so the signer is left. Comparing the pointers keeps a certificate from ruling itself
    // out, as a self-signed one alone in its file otherwise would.
    auto leaf = std::ranges::find_if(certs, [&](const auto& cert) {
        return std::ranges::none_of(certs, [&](const auto& other) {
            return other != cert &&
                   X509_NAME_cmp(X509_get_issuer_name(other.get()), X509_get_subject_name(cert.get())) == 0;
        });
    });
    std::shared_ptr<Entry> found;
    if (leaf != certs.end()) {
        Bytes der = ssl::encode<i2d_X509>(leaf->get());
        ssl::Name subject = subjectOf(der);
        found = std::make_shared<Entry>(std::move(der), std::move(subject), contents.key ? path : Path());
    }
    if (!found && file.crls.empty()) logger.warn("no certificate can be read from ", path.string());
    // The file may hold a private key, so its octets don't stay behind in freed memory.
    if (data) OPENSSL_cleanse(data->data(), data->size());
    put(file, found);
}

// The caller holds mutex_ exclusively. A null entry empties the slot.
void CertStore::put(File& file, std::shared_ptr<Entry> entry) {
    if (!file.position) {
        // Files without a certificate, such as those with revocation lists only, take up no
        // position.
        if (!entry) return;
        file.position = entries_.size();
        entries_.emplace_back();
    }
    std::shared_ptr<Entry>& slot = entries_[*file.position];
    if (slot) {
        // The index must lose the old subject before the slot is overwritten, as its hash is
        // computed from the old entry. Several positions can share a hash, so the one to erase is
        // picked by position.
        auto [from, to] = bySubject_.equal_range(hashOf(slot->subject.get()));
        bySubject_.erase(
            std::find_if(from, to, [&](const auto& item) { return item.second == *file.position; }));
    }
    slot = std::move(entry);
    if (slot) bySubject_.emplace(hashOf(slot->subject.get()), *file.position);
}

void CertStore::addSystemRoots() {
    const char* given = getenv("SSL_CERT_FILE");
    std::optional<Bytes> data = platform::readFile(given ? given : "/etc/ssl/certs/ca-certificates.crt");
    if (!data) return;
    std::unique_lock lock(mutex_);
    for (Bytes& der : contentsOf(*data).certs) {
        // A fresh File for each root gives each a position of its own. None enters files_, so
        // refresh() never takes them for files that are gone.
        File nowhere;
        if (ssl::Name subject = subjectOf(der))
            put(nowhere, std::make_shared<Entry>(std::move(der), std::move(subject)));
    }
}

std::filesystem::path storeRoot() {
    const char* given = getenv("QUILLMARK_STORE");
    // An empty variable counts as unset; otherwise the stores would be sought in the working
    // directory.
    return given && *given ? std::filesystem::path(given) : dataHome() / "quillmark" / "certificates";
}

std::shared_ptr<CertStore::Entry> CertStore::entry(size_t position) const {
    std::shared_lock lock(mutex_);
    // The caller gets a share in the entry, which stays valid when a refresh replaces it in the
    // list.
    return position < entries_.size() ? entries_[position] : nullptr;
}

// Many keep a certificate also without its key, to hand it on.
std::shared_ptr<CertStore::Entry> CertStore::entryWithKey(size_t position) const {
    std::shared_ptr<Entry> found = entry(position);
    if (!found || !found->keyFile.empty()) return found;
    // entry() has released the lock by now; one thread must not lock a shared_mutex twice.
    std::shared_lock lock(mutex_);
    auto other = std::ranges::find_if(entries_, [&](const std::shared_ptr<Entry>& each) {
        return each && !each->keyFile.empty() && each->der == found->der;
    });
    // Without a match the entry comes back with its empty keyFile, by which key() tells a missing
    // key from a missing entry.
    return other == entries_.end() ? found : *other;
}

size_t CertStore::size() const {
    std::shared_lock lock(mutex_);
    return entries_.size();
}

uint64_t CertStore::changes() const {
    std::shared_lock lock(mutex_);
    return changes_;
}

std::optional<Bytes> CertStore::cert(size_t position) const {
    std::shared_ptr<Entry> found = entry(position);
    return found ? std::optional(found->der) : std::nullopt;
}

std::shared_ptr<PrivateKey> CertStore::key(size_t position) const {
    std::shared_ptr<Entry> found = entryWithKey(position);
    if (!found) return nullptr;
    if (found->keyFile.empty()) {
        logger.warn("no private key stands in the same file as the certificate of ", displayName(found->der));
        return nullptr;
    }
    // Only this entry is locked while somebody types the PIN; the rest of the store stays usable.
    // Threads that want the same key wait and then find it unlocked.
    std::lock_guard lock(found->mutex);
    if (!found->key) {
        std::optional<Bytes> data = platform::readFile(found->keyFile);
        if (!data) return nullptr;
        // A failure isn't remembered: the next call reads the file and tries again.
        found->key = unlockKey(*data, ssl::cert(found->der).get(), displayName(found->der));
        OPENSSL_cleanse(data->data(), data->size());
        if (!found->key)
            logger.warn("the private key in ", found->keyFile.string(),
                        " can't be used: its PIN is wrong or missing, or it belongs to another "
                        "certificate");
    }
    return found->key;
}

void CertStore::forgetKey(size_t position) const {
    if (std::shared_ptr<Entry> found = entryWithKey(position)) {
        std::lock_guard lock(found->mutex);
        // Those who already hold the key keep it; only the next key() unlocks it anew.
        found->key.reset();
    }
}

std::optional<size_t> CertStore::findSubject(ByteView der, size_t from) const {
    ssl::Name name = ssl::name(der);
    if (!name) return {};
    std::optional<size_t> first;
    std::shared_lock lock(mutex_);
    auto [at, end] = bySubject_.equal_range(hashOf(name.get()));
    for (; at != end; ++at) {
        size_t position = at->second;
        // The index lists equal hashes in the order they were added, not by position: if the file
        // at 2 was reread after 5 was added, 5 comes first. So the whole range is searched for the
        // lowest position.
        if (position < from || (first && position > *first)) continue;
        if (X509_NAME_cmp(entries_[position]->subject.get(), name.get()) == 0) first = position;
    }
    return first;
}

void CertStore::visitCrls(ByteView issuerName, const std::function<bool(ByteView)>& take) const {
    // Collected under the lock, so that the slow part, reading files and calling `take`, runs
    // without it and `take` may use the store itself.
    struct Place {
        FileTime thisUpdate;
        Path file;
        size_t index;
    };
    std::vector<Place> places;
    if (const ssl::Name name = ssl::name(issuerName)) {
        std::shared_lock lock(mutex_);
        for (const auto& [path, file] : files_)
            for (size_t i = 0; i < file.crls.size(); i++)
                if (file.crls[i].issuer && X509_NAME_cmp(file.crls[i].issuer.get(), name.get()) == 0)
                    places.push_back({file.crls[i].thisUpdate, path, i});
    }
    std::ranges::stable_sort(places, std::greater(), &Place::thisUpdate);
    for (const Place& place : places) {
        const std::optional<Bytes> data = platform::readFile(place.file);
        const Contents contents = data ? contentsOf(*data) : Contents();
        // The file may have become shorter since its lists were noted, hence the check of the
        // index. The view handed over ends with this round; `take` must copy what it wants to
        // keep.
        if (place.index < contents.crls.size() && take(contents.crls[place.index])) return;
    }
}

std::vector<Bytes> certificatesNamed(ByteView subject, std::initializer_list<const char*> stores) {
    std::vector<Bytes> result;
    for (const char* name : stores) {
        const auto store = CertStore::open(name);
        std::optional<size_t> at;
        // Each search starts one past the last hit, until nothing is found; a store that can't be
        // opened is passed over. A certificate that stands in two of the stores comes twice.
        for (size_t from = 0; store && (at = store->findSubject(subject, from)); from = *at + 1)
            if (auto cert = store->cert(*at)) result.push_back(std::move(*cert));
    }
    return result;
}

}
