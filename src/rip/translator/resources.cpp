/*
 * Stores each shared definition of the output once and tracks what it depends on. The digest of a
 * definition's content is its key in the table of its kind: new content gets a number and its
 * text, and equal content gets the resource that exists. Text that calls a resource records it
 * with xlat_uses::need, which takes in the resource's own needs as well, so the final set is
 * complete without another walk.
 */
#include "rip/translator/resources.h"

#include "rip/kernel/digest.h"

#include <algorithm>

namespace rip {
namespace {

// The rows are indexed by xlat_kind and must stay in its order.
constexpr struct {
    std::string_view dictionary, key, ending;
} kinds[xlat_kind_count] = {
    {"Transiccspaces", "/S", "\n;\n"}, {"Transspots", "", ""},           {"Transhifis", "", ""},
    {"Transspaces", "/S", ";\n"},      {"Transtones", "/HT", ";\n"},     {"Transtransfers", "/TR", "!\n"},
    {"Transforms", "/F", ""},          {"Transfunctions", "/FN", ";\n"}, {"Transpatterns", "/P", ";\n"},
    {"Transimages", "/Imd", ";\n"},
};

} // namespace

std::optional<size_t> xlat_process_index(std::string_view colorant) {
    const auto found = std::ranges::find(xlat_process_names, colorant);
    if (found == std::end(xlat_process_names))
        return std::nullopt;
    return static_cast<size_t>(found - xlat_process_names);
}

bool xlat_uses::in_order::operator()(const xlat_resource* a, const xlat_resource* b) const {
    // The kind comes first, so walking the set meets a resource after those of the kinds before
    // it, to which it may refer.
    return std::pair(a->kind, a->number) < std::pair(b->kind, b->number);
}

void xlat_uses::need(const xlat_resource& resource) {
    // If the resource is in the set already, its own needs are too, and the merge can be skipped.
    if (resources.insert(&resource).second)
        add(resource.uses);
}

void xlat_uses::add(const xlat_uses& other) {
    parts |= other.parts;
    need_level(other.level);
    cmyk_extension |= other.cmyk_extension;
    process_colours |= other.process_colours;
    resources.insert(other.resources.begin(), other.resources.end());
    fonts.insert(other.fonts.begin(), other.fonts.end());
}

std::pair<xlat_resource*, bool> xlat_resources::find_or_add(xlat_kind kind, const xlat_digest& digest) {
    auto& table = tables[static_cast<size_t>(kind)];
    const auto [entry, is_new] = table.try_emplace(digest);
    xlat_resource& resource = entry->second;
    if (is_new) {
        resource.kind = kind;
        // The table already counts the new entry, so ICC spaces are numbered from 1 and the other
        // kinds from 0. A std::map never moves its entries, so the pointers handed out stay good.
        resource.number = static_cast<int32_t>(table.size()) - (kind == xlat_kind::icc_space ? 0 : 1);
        resource.definition = xlat_text(spool);
    }
    return {&resource, is_new};
}

xlat_resource& xlat_resources::define(xlat_kind kind, xlat_text& value, const xlat_uses& uses) {
    constexpr int64_t worth_parking = 1024;
    // The digest covers the value without its key, because the number in the key would make equal
    // values differ.
    const auto [resource, is_new] = find_or_add(kind, xlat_digest_of(value));
    if (is_new) {
        resource->uses = uses;
        resource->definition << xlat_key{*resource} << ' ';
        resource->definition.splice(value);
        resource->definition << kinds[static_cast<size_t>(kind)].ending;
        if (resource->definition.size() > worth_parking)
            resource->definition.park();
    }
    return *resource;
}

xlat_digest xlat_digest_of(xlat_text& text) {
    md5_ctx md5;
    md5_init(&md5);
    text.add_to_digest(md5);
    xlat_digest digest;
    md5_final(&md5, digest.data());
    return digest;
}

xlat_text& operator<<(xlat_text& out, xlat_key key) {
    out << kinds[static_cast<size_t>(key.resource.kind)].key << key.resource.number;
    // Plate 10 of space 3 gives "/S3-0a".
    return key.resource.plates.empty() ? out : out.format("-%02x", static_cast<unsigned>(key.plate));
}

std::string_view xlat_dictionary_name(xlat_kind kind) { return kinds[static_cast<size_t>(kind)].dictionary; }

} // namespace rip
