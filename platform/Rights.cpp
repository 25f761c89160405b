#include "platform/Rights.h"

#include <acl/libacl.h>
#include <sys/stat.h>

#include <map>

namespace platform {

namespace {

// An access list as the bits that each of its entries gives, by kind and user or group.
using Entries = std::map<std::pair<acl_tag_t, id_t>, mode_t>;
constexpr id_t unnamed = ACL_UNDEFINED_ID;
constexpr acl_perm_t permissions[] = {ACL_READ, ACL_WRITE, ACL_EXECUTE};

// What they give in effect, so without the mask.
Entries entriesOf(acl_t list, mode_t mask) {
    Entries entries;
    acl_entry_t entry;
    for (int which = ACL_FIRST_ENTRY; ::acl_get_entry(list, which, &entry) == 1; which = ACL_NEXT_ENTRY) {
        acl_tag_t kind;
        acl_permset_t given;
        if (::acl_get_tag_type(entry, &kind) != 0 || ::acl_get_permset(entry, &given) != 0) return {};
        if (kind == ACL_MASK) continue;
        const std::unique_ptr<void, int (*)(void*)> who(::acl_get_qualifier(entry), ::acl_free);
        mode_t& bits = entries[{kind, who ? *static_cast<id_t*>(who.get()) : unnamed}];
        for (const acl_perm_t one : permissions)
            if (::acl_get_perm(given, one) == 1) bits |= one;
        if (kind != ACL_USER_OBJ && kind != ACL_OTHER) bits &= mask;
    }
    return entries;
}

bool setList(int openFile, const Entries& entries) {
    acl_t list = ::acl_init(int(entries.size()) + 1);
    bool done = list != nullptr;
    for (const auto& [who, bits] : entries) {
        acl_entry_t entry;
        acl_permset_t given;
        done = done && ::acl_create_entry(&list, &entry) == 0 && ::acl_set_tag_type(entry, who.first) == 0 &&
               (who.second == unnamed || ::acl_set_qualifier(entry, &who.second) == 0) &&
               ::acl_get_permset(entry, &given) == 0 && ::acl_add_perm(given, bits) == 0;
    }
    done = done && ::acl_calc_mask(&list) == 0 && ::acl_set_fd(openFile, list) == 0;
    if (list) ::acl_free(list);
    return done;
}

}

Rights::Rights(const FileFacts& facts, const Path& file) : facts_(facts) {
    if (::acl_extended_file(file.c_str()) != 1) return;
    // One that can't be read now is given to nobody.
    const acl_t list = ::acl_get_file(file.c_str(), ACL_TYPE_ACCESS);
    list_.reset(list ? list : ::acl_from_mode(facts.mode & S_IRWXU), ::acl_free);
}

// Another group has no more of it than anybody.
mode_t Rights::modeFor(uint32_t group) const {
    const mode_t mode = facts_.mode & accessRights;
    return group == facts_.group ? mode : (mode & ~S_IRWXG) | (mode & S_IRWXO) << 3;
}

mode_t Rights::firstMode(const Path& folder) const {
    const auto group = list_ ? std::nullopt : groupOfNewFiles(folder);
    return 0600 | (group ? modeFor(*group) & (S_IRWXG | S_IRWXO) : 0);
}

bool Rights::giveTo(int openFile) const {
    // Only root may give files away; the group may be one of our own.
    for (const uid_t owner : {facts_.owner, uid_t(-1)})
        if (::fchown(openFile, owner, facts_.group) == 0) break;
    const auto now = fileFacts(openFile);
    if (!now) return false;
    if (list_) return giveList(openFile, *now);
    const mode_t mode = modeFor(now->group);
    if (::fchmod(openFile, mode) != 0) return false;
    const auto then = (now->mode & accessRights) == mode ? now : fileFacts(openFile);
    return then && ((then->mode & accessRights) == mode || fail(ENOTSUP));  // some mounts only pretend to
}

// Owner and group that the file couldn't keep are named in it, or they would be locked out.
bool Rights::giveList(int openFile, const FileFacts& now) const {
    Entries entries = entriesOf(list_.get(), (facts_.mode & S_IRWXG) >> 3);
    if (now.owner != facts_.owner) entries[{ACL_USER, facts_.owner}] = entries[{ACL_USER_OBJ, unnamed}];
    if (now.group != facts_.group)
        entries[{ACL_GROUP, facts_.group}] |=
            std::exchange(entries[{ACL_GROUP_OBJ, unnamed}], entries[{ACL_OTHER, unnamed}]);
    return setList(openFile, entries);
}

std::optional<uint32_t> groupOfNewFiles(const Path& folder) {
    const auto facts = fileFacts(folder);
    if (!facts) return std::nullopt;
    return facts->mode & S_ISGID ? facts->group : ::getegid();
}

}
