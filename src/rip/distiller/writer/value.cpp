/*
 * Implements the values that the distiller keeps, and their conversions. A dictionary is a plain
 * vector of entries that is searched from the front, and a value wraps a variant whose type index
 * drives the rest: packing writes it before each value, unpacking switches on it, and the digest
 * takes it in first. Copying from the interpreter goes through a copier that counts values and
 * depth, while the way back builds new objects in VM and recurses for arrays and dictionaries.
 */
#include "rip/distiller/writer/value.h"

#include "rip/distiller/writer/objects.h"
#include "rip/kernel/digest.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cstring>

namespace rip {

// ----- dictionaries

dist_dict::dist_dict() = default;
// Duplicate keys are not merged here: both entries would stay, and find would see the first.
dist_dict::dist_dict(std::initializer_list<entry> initial) : entries(initial) {}

const dist_value* dist_dict::find(std::string_view key) const {
    const auto found = std::ranges::find(entries, key, &entry::first);
    return found == entries.end() ? nullptr : &found->second;
}

dist_value* dist_dict::find(std::string_view key) { return const_cast<dist_value*>(std::as_const(*this).find(key)); }

const dist_value& dist_dict::get(std::string_view key) const {
    static const dist_value null;
    const dist_value* found = find(key);
    return found ? *found : null;
}

// The reference points into the vector, so it must not be kept while further keys are added:
// growth moves the entries.
dist_value& dist_dict::operator[](std::string_view key) {
    dist_value* found = find(key);
    return found ? *found : entries.emplace_back(key, dist_value()).second;
}

void dist_dict::append(std::string key, dist_value value) { entries.emplace_back(std::move(key), std::move(value)); }

void dist_dict::erase(std::string_view key) {
    std::erase_if(entries, [key](const entry& e) { return e.first == key; });
}

// A key that is present keeps its place and only changes its value; new keys go to the end in the
// other's order.
void dist_dict::merge(const dist_dict& other) {
    for (const auto& [key, value] : other)
        (*this)[key] = value;
}

// These members need the size of an entry, and dist_value is still incomplete where the header
// defines dist_dict.
size_t dist_dict::size() const { return entries.size(); }
bool dist_dict::empty() const { return entries.empty(); }
dist_dict::entry* dist_dict::begin() { return entries.data(); }
dist_dict::entry* dist_dict::end() { return entries.data() + entries.size(); }
const dist_dict::entry* dist_dict::begin() const { return entries.data(); }
const dist_dict::entry* dist_dict::end() const { return entries.data() + entries.size(); }

// With equal sizes, finding each entry in the other dictionary is enough, provided that no key
// occurs twice.
bool dist_dict::operator==(const dist_dict& other) const {
    return size() == other.size() && std::ranges::all_of(entries, [&other](const entry& e) {
               const dist_value* found = other.find(e.first);
               return found && *found == e.second;
           });
}

// ----- values

dist_value::dist_value(const dist_value&) = default;
// Being noexcept lets a vector move its values when it grows; otherwise it would make deep copies
// of them.
dist_value::dist_value(dist_value&&) noexcept = default;
dist_value& dist_value::operator=(dist_value&&) noexcept = default;
dist_value::~dist_value() = default;

// The other value may be a part of this one.
dist_value& dist_value::operator=(const dist_value& other) { return *this = dist_value(other); }

// Integers above 2^53 may be rounded here. A bool is not a number and gives `otherwise`.
double dist_value::number(double otherwise) const {
    if (const int64_t* integer = as<int64_t>())
        return static_cast<double>(*integer);
    return as<double>() ? *as<double>() : otherwise;
}

// The view points into this value and ends with it, or when the value is changed.
std::string_view dist_value::text() const {
    if (const dist_name* name = as<dist_name>())
        return name->text;
    return as<dist_string>() ? std::string_view(as<dist_string>()->bytes) : std::string_view();
}

// The types must match as well: the integer 1 and the real 1.0 are not equal.
bool dist_value::operator==(const dist_value& other) const { return held == other.held; }

// The braces choose the vector's range constructor, because an iterator doesn't convert to a
// dist_value.
dist_array dist_numbers(std::span<const float> numbers) { return {numbers.begin(), numbers.end()}; }
dist_array dist_matrix_array(const rip_matrix& m) { return {m.a, m.b, m.c, m.d, m.tx, m.ty}; }

// The numbers come back in the order of the array, so the corners of a rectangle are not sorted.
// Integers are accepted as well as reals.
std::optional<std::array<float, 4>> dist_four_numbers(const dist_value& value) {
    const dist_array* items = value.as<dist_array>();
    if (!items || items->size() != 4 || !std::ranges::all_of(*items, &dist_value::is_number))
        return std::nullopt;
    std::array<float, 4> numbers;
    std::ranges::transform(*items, numbers.begin(), [](const dist_value& v) { return static_cast<float>(v.number()); });
    return numbers;
}

namespace {

// Every value begins with the index of its type in dist_value::content. Numbers have seven bits in a byte, the lowest
// first, and all bytes but the last have the top bit set.
struct value_packer {
    std::string& bytes;

    // Takes the raw bytes of a bool, a double, an object's address or an old reference, and also
    // the one-byte type index. The address and the byte order make the result fit only for use
    // within the same process.
    template<class Plain> void operator()(const Plain& value) const {
        bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
    }
    void operator()(std::monostate) const {}
    // A negative integer becomes a large unsigned one and takes ten bytes.
    void operator()(int64_t integer) const { number(static_cast<uint64_t>(integer)); }
    void operator()(const dist_name& name) const { text(name.text); }
    void operator()(const dist_string& string) const { text(string.bytes); }
    void operator()(const dist_array& array) const {
        number(array.size());
        for (const dist_value& item : array)
            add(item);
    }
    void operator()(const dist_dict& dict) const {
        number(dict.size());
        for (const auto& [key, item] : dict) {
            text(key);
            add(item);
        }
    }
    void number(uint64_t left) const {
        // 300 gives AC 02: its low seven bits are 2C, the top bit marks that more follow, and 300
        // >> 7 leaves 2.
        for (; left >= 0x80; left >>= 7)
            bytes += static_cast<char>(left | 0x80);
        bytes += static_cast<char>(left);
    }
    void text(const std::string& chars) const {
        number(chars.size());
        bytes += chars;
    }
    // The cast selects the template above and so writes one byte; an int64_t would go to number()
    // instead.
    void add(const dist_value& value) const {
        (*this)(static_cast<uint8_t>(value.variant().index()));
        std::visit(*this, value.variant());
    }
};

// Reads what value_packer wrote and removes it from the front of `bytes`, so each call starts
// where the last one ended. The input must be a whole string from dist_value_pack, as the lengths
// in it are taken as they stand.
struct value_unpacker {
    std::string_view bytes;

    template<class Plain> Plain take() {
        Plain plain;
        std::memcpy(&plain, bytes.data(), sizeof plain);
        bytes.remove_prefix(sizeof plain);
        return plain;
    }
    uint64_t number() {
        uint64_t result = 0;
        for (int shift = 0;; shift += 7) {
            const auto byte = take<uint8_t>();
            result |= static_cast<uint64_t>(byte & 0x7f) << shift;
            if (byte < 0x80)
                return result;
        }
    }
    std::string text() {
        const size_t size = number();
        std::string chars(bytes.substr(0, size));
        bytes.remove_prefix(size);
        return chars;
    }
    dist_array array() {
        // The parentheses matter: with braces this would be an array of one item that holds the
        // count.
        dist_array items(number());
        for (dist_value& item : items)
            item = value();
        return items;
    }
    dist_dict dict() {
        dist_dict entries;
        for (uint64_t left = number(); left > 0; --left) {
            // The key is read in a statement of its own, because the order in which a call's
            // arguments are evaluated is not fixed, and the key comes first in the bytes.
            std::string key = text();
            entries.append(std::move(key), value());
        }
        return entries;
    }
    dist_value value() {
        // The cases are the indices of the types in dist_value::content, so a change in its order
        // must be made here too. Index 0, the null, falls to the default.
        switch (take<uint8_t>()) {
        case 1:
            return take<bool>();
        case 2:
            return static_cast<int64_t>(number());
        case 3:
            return take<double>();
        case 4:
            return dist_name{text()};
        case 5:
            return dist_string{text()};
        case 6:
            return array();
        case 7:
            return dict();
        case 8:
            return take<dist_object*>();
        case 9:
            return take<dist_old_reference>();
        default:
            return {};
        }
    }
};

// Feeds a value to MD5 with its type and its lengths, so that a name and a string of the same
// characters differ, as do the arrays (ab)(c) and (a)(bc).
struct digest_visitor {
    md5_ctx& md5;

    // The raw bytes are hashed, so a type with padding would give equal values different digests.
    template<class Plain> void operator()(const Plain& value) const { md5_update(&md5, &value, sizeof value); }
    void operator()(std::monostate) const {}
    void operator()(const dist_name& name) const { text(name.text); }
    void operator()(const dist_string& string) const { text(string.bytes); }
    // The serial is used rather than the address, so the digest doesn't depend on where the object
    // lies in memory.
    void operator()(dist_object* object) const { (*this)(object->serial); }
    void operator()(const dist_array& array) const {
        (*this)(array.size());
        for (const dist_value& item : array)
            dist_digest_add(md5, item);
    }
    // Entries count in their present order. Two dictionaries that compare equal can therefore have
    // different digests.
    void operator()(const dist_dict& dict) const {
        (*this)(dict.size());
        for (const auto& [key, item] : dict) {
            text(key);
            dist_digest_add(md5, item);
        }
    }
    void text(const std::string& bytes) const {
        (*this)(bytes.size());
        md5_update(&md5, bytes.data(), bytes.size());
    }
};

// Copies one value of the interpreter. Both limits also end values that contain themselves, or one part many times.
class value_copier {
public:
    value_copier(rip_context* context, dist_name_resolver* names) : ctx(context), resolver(names) {}

    // The depth stops a value that contains itself. The count is for shared parts: arrays that
    // each hold the next one twice reach 2^22, or 4,194,304, leaves at a depth of only 22. Each
    // visit counts, even to a part already copied.
    rip_status copy(ps_value source, dist_value& result, int depth) {
        if (depth > deepest || ++copied > most_values)
            return rip_status::limitcheck;
        if (source.is_exec_name() && resolver)
            return resolver->resolve(ps_name_chars(ctx, source.literal()), result);
        if (ps_is_array(source))
            return copy_array(*source.as<ps_array>(), result, depth);
        if (ps_is_dict(source))
            return copy_dict(*source.as<ps_dict>(), result, depth);

        if (source.is_name())
            result = dist_name{std::string(ps_name_chars(ctx, source.literal()))};
        else if (source.is_int())
            result = source.integer();
        else if (source.is_real())
            result = source.real();
        else if (source.is_object(type_number))
            result = source.as<ps_number>()->value;
        else if (source.is_bool())
            result = source.is_true();
        else if (source.is_null())
            result = dist_value();
        else if (ps_is_string(source))
            result = dist_string{std::string(source.as<ps_string>()->text())};
        else
            return rip_status::typecheck;
        return rip_status::ok;
    }

private:
    static constexpr int deepest = 100, most_values = 4'000'000;

    rip_status copy_array(const ps_array& source, dist_value& result, int depth) {
        // The procedure vanishes, and its element takes its place one level deeper in the count.
        // An empty procedure is a rangecheck as well.
        if (source.executable())
            return source.length == 1 ? copy(source.items[0], result, depth + 1) : rip_status::rangecheck;
        dist_array items;
        // Each item is copied straight into its new null slot. Nested arrays fill vectors of their
        // own, so this slot doesn't move meanwhile.
        for (ps_value item : source)
            RETURN_IF_FAILED(copy(item, items.emplace_back(), depth + 1));
        result = std::move(items);
        return rip_status::ok;
    }

    rip_status copy_dict(const ps_dict& source, dist_value& result, int depth) {
        dist_dict dict;
        for (const dict_entry& entry : source) {
            if (!entry.used())
                continue;
            // PDF has only names as keys. A pdfmark may count its entries, which are then called i1, i2 and so on.
            const bool counts = resolver && entry.key.is_int();
            if (!entry.key.is_name() && !counts)
                return rip_status::typecheck;
            dist_value item;
            RETURN_IF_FAILED(copy(entry.value, item, depth + 1));
            dict.append(counts ? "i" + std::to_string(entry.key.integer()) : std::string(ps_name_chars(ctx, entry.key)),
                        std::move(item));
        }
        // The order of the slots depends on which names the instance has seen before.
        std::ranges::sort(dict, {}, &dist_dict::entry::first);
        result = std::move(dict);
        return rip_status::ok;
    }

    rip_context* ctx;
    dist_name_resolver* resolver;
    int copied = 0;
};

ps_value array_to_ps(rip_context* ctx, const dist_array& source) {
    ps_array* array = ps_array_new(ctx, source.size(), ctx->vm_mode);
    if (!array)
        return rip_status::VMerror;
    // The holder keeps the unfinished array until release() hands it to the caller; an early
    // return on an error leaves it to the holder.
    ps_holder held(ctx, array);
    for (size_t i = 0; i < source.size(); ++i) {
        const ps_value item = dist_value_to_ps(ctx, source[i]);
        if (item.is_error())
            return item;
        array->items[i] = item;
    }
    return held.release();
}

ps_value dict_to_ps(rip_context* ctx, const dist_dict& source) {
    ps_dict* dict = ps_dict_new(ctx, static_cast<uint32_t>(source.size()) + 2, ctx->vm_mode);
    if (!dict)
        return rip_status::VMerror;
    ps_holder held(ctx, dict);
    for (const auto& [key, value] : source) {
        const ps_value name = ps_name_intern(ctx, key);
        // An error from the name is passed through the holder, so that one check covers both the
        // key and the value.
        ps_holder item(ctx, name.is_error() ? name : dist_value_to_ps(ctx, value));
        if (item.get().is_error())
            return item.get();
        RETURN_IF_FAILED(ps_dict_put_raw(ctx, dict, name, item.get()));
        // The holder gives up the value only after the put has succeeded; on a failure it still
        // has it.
        item.release();
    }
    return held.release();
}

} // namespace

std::string dist_value_pack(const dist_value& value) {
    std::string bytes;
    value_packer{bytes}.add(value);
    // Appending leaves spare capacity, which would stay allocated as long as the string is kept.
    bytes.shrink_to_fit();
    return bytes;
}

dist_value dist_value_unpack(std::string_view packed) { return value_unpacker{packed}.value(); }

void dist_digest_add(md5_ctx& md5, const dist_value& value) {
    const digest_visitor visitor{md5};
    visitor(static_cast<uint8_t>(value.variant().index()));
    std::visit(visitor, value.variant());
}

// Each call has a copier of its own, so the count of values starts again at zero.
rip_status dist_value_from(rip_context* ctx, ps_value source, dist_value& result, dist_name_resolver* resolver) {
    return value_copier(ctx, resolver).copy(source, result, 0);
}

ps_value dist_value_to_ps(rip_context* ctx, const dist_value& value) {
    if (const bool* truth = value.as<bool>())
        return ps_value::of_bool(*truth);
    if (const int64_t* integer = value.as<int64_t>())
        return ps_make_int(ctx, *integer);
    // Reals are narrowed to float here, so a double that goes to the interpreter and back may lose
    // digits.
    if (const double* real = value.as<double>())
        return ps_value::of_real(static_cast<float>(*real));
    if (value.as<dist_name>())
        return ps_name_intern(ctx, value.text());
    if (value.as<dist_string>()) {
        const ps_string* string = ps_string_from(ctx, value.text(), ctx->vm_mode);
        return string ? ps_value(string) : ps_value(rip_status::VMerror);
    }
    if (const dist_array* array = value.as<dist_array>())
        return array_to_ps(ctx, *array);
    if (const dist_dict* dict = value.as<dist_dict>())
        return dict_to_ps(ctx, *dict);
    return ps_null;
}

} // namespace rip
