// The values of a PDF file. They are plain C++ values that own what they hold, so that nothing which the distiller
// keeps can be changed by the job or taken away by `restore`, and none can contain itself.
//
//     dist_dict font{{"Type", dist_name{"Font"}}, {"FirstChar", 32}, {"FontDescriptor", descriptor}};
//     font["Widths"] = dist_array{250, 333.5};
#pragma once

#include "rip/graphics/matrix.h"
#include "rip/kernel/value.h"

#include <array>
#include <concepts>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace rip {

struct dist_object;
struct md5_ctx;
class dist_value;

// A name holds its characters without the slash and without escapes.
struct dist_name {
    std::string text;
    bool operator==(const dist_name&) const = default;
};

struct dist_string {
    std::string bytes;
    bool operator==(const dist_string&) const = default;
};

// A reference to an object of the file that is being updated.
struct dist_old_reference {
    int32_t number = 0, generation = 0;
    bool operator==(const dist_old_reference&) const = default;
};

using dist_array = std::vector<dist_value>;

// Entries are written in the order in which they were first put.
class dist_dict {
public:
    using entry = std::pair<std::string, dist_value>;

    dist_dict();
    dist_dict(std::initializer_list<entry> entries);

    dist_value& operator[](std::string_view key); // It adds a null when the key is absent.
    dist_value* find(std::string_view key);
    const dist_value* find(std::string_view key) const;
    const dist_value& get(std::string_view key) const; // It returns null when the key is absent.
    bool has(std::string_view key) const { return find(key) != nullptr; }
    void append(std::string key, dist_value value); // The caller must know that the key is absent.
    void erase(std::string_view key);
    void merge(const dist_dict& other); // The other's values win.

    size_t size() const;
    bool empty() const;
    entry* begin();
    entry* end();
    const entry* begin() const;
    const entry* end() const;
    bool operator==(const dist_dict& other) const; // The order of the entries doesn't matter.

private:
    std::vector<entry> entries;
};

class dist_value {
public:
    // An object stands for the indirect reference to it.
    using content = std::variant<std::monostate, bool, int64_t, double, dist_name, dist_string, dist_array, dist_dict,
                                 dist_object*, dist_old_reference>;

    dist_value() = default; // This makes the null object.
    template<std::same_as<bool> B> dist_value(B v) : held(v) {}
    template<std::integral I>
    requires(!std::same_as<I, bool>) dist_value(I v) : held(static_cast<int64_t>(v)) {}
    template<std::floating_point F> dist_value(F v) : held(static_cast<double>(v)) {}
    dist_value(dist_name v) : held(std::move(v)) {}
    dist_value(dist_string v) : held(std::move(v)) {}
    dist_value(dist_array v) : held(std::move(v)) {}
    dist_value(dist_dict v) : held(std::move(v)) {}
    dist_value(dist_object& v) : held(&v) {}
    dist_value(dist_object* v) : held(v ? content(v) : content()) {}
    dist_value(dist_old_reference v) : held(v) {}

    // These are out of line: inlined, they make every user slow to compile and mislead the compiler's warnings.
    dist_value(const dist_value&);
    dist_value(dist_value&&) noexcept;
    dist_value& operator=(const dist_value&);
    dist_value& operator=(dist_value&&) noexcept;
    ~dist_value();

    bool is_null() const { return held.index() == 0; }
    // These return null when the value is of another type.
    template<class T> T* as() { return std::get_if<T>(&held); }
    template<class T> const T* as() const { return std::get_if<T>(&held); }
    dist_object* object() const { return as<dist_object*>() ? *as<dist_object*>() : nullptr; }
    bool is_true() const { return as<bool>() && *as<bool>(); }
    bool is_number() const { return as<int64_t>() || as<double>(); }
    double number(double otherwise = 0) const;
    bool is_name(std::string_view text) const { return as<dist_name>() && as<dist_name>()->text == text; }
    std::string_view text() const; // It is empty unless the value is a name or a string.

    const content& variant() const { return held; }
    bool operator==(const dist_value& other) const;

private:
    content held;
};

dist_array dist_numbers(std::span<const float> numbers);
dist_array dist_matrix_array(const rip_matrix& m);
// Returns the numbers of a rectangle, or nothing if the value is not an array of four numbers.
std::optional<std::array<float, 4>> dist_four_numbers(const dist_value& value);

// Writes the value with all that it contains into a short string, and reads such a string. An object is its address.
std::string dist_value_pack(const dist_value& value);
dist_value dist_value_unpack(std::string_view packed);

using dist_digest = std::array<uint8_t, 16>;
// Adds the value with all that it contains; a reference counts by the identity of its object.
void dist_digest_add(md5_ctx& md5, const dist_value& value);

// ----- from and to the interpreter's values

// Returns what an executable name stands for (the objects that pdfmarks name), or an error.
struct dist_name_resolver {
    virtual rip_status resolve(std::string_view name, dist_value& result) = 0;

protected:
    ~dist_name_resolver() = default;
};

// Makes a deep copy. A procedure of one element stands for that element; without a resolver, executable names are plain
// names. The errors are typecheck for a value without a PDF form, rangecheck for any other procedure, and limitcheck
// for a value that is nested too deeply or contains itself.
rip_status dist_value_from(rip_context* ctx, ps_value source, dist_value& result,
                           dist_name_resolver* resolver = nullptr);
// Returns a new value in the VM that is in force, with one reference, or an error. Indirect references become null.
ps_value dist_value_to_ps(rip_context* ctx, const dist_value& value);

} // namespace rip
