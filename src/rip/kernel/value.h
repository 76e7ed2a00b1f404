// A PostScript value is one 64-bit word. Numbers, names, booleans, null and marks lie in the word itself and are called
// immediates. Every other value points to an object with a reference count.
//
// Two terms are used all over the engine. A "counted" field owns one reference and must give it back with ps_unref. A
// "borrowed" value owns none, and is valid only while somebody else holds it.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <utility>

namespace rip {

struct rip_context;
struct ps_object;
enum ps_type : uint8_t;

// Operators and their helpers return a status. Each number is also a valid word of ps_value, so a function can return
// either a result or an error in one word.
enum class [[nodiscard]] rip_status : uint32_t{
    ok = 0,
    again = 2,    // A frame was pushed, or the top frame wants to be called again.
    handled = 10, // A device or the host has done the work, and the caller skips its own way of doing it.
    // These are the errors of the language. Each has a handler in errordict.
    undefined = 18,
    configurationerror = 26,
    dictstackoverflow = 34,
    dictstackunderflow = 42,
    execstackoverflow = 50,
    interrupt = 58,
    invalidaccess = 66,
    invalidcontext = 74,
    invalidexit = 82,
    invalidfileaccess = 90,
    invalidfont = 98,
    invalidrestore = 106,
    ioerror = 114,
    limitcheck = 122,
    nocurrentpoint = 130,
    rangecheck = 138,
    stackoverflow = 146,
    stackunderflow = 154,
    syntaxerror = 162,
    timeout = 170,
    typecheck = 178,
    undefinedfilename = 186,
    undefinedresource = 194,
    undefinedresult = 202,
    unimplemented = 210,
    unmatchedmark = 218,
    VMerror = 226,
    userdeferror1 = 234,
    userdeferror2 = 242,
    unregistered = 250,
    // These control codes steer the exec loop and never reach a program.
    input_wait = 258,
    output_wait = 266,
    process_wait = 274,
    retry = 282,
    leaves_object = 290, // The frame is over, and error_object is to be executed. Its name is `timeup`.
    suspend = 298,
    terminated = 306,
    expired = 314,
    finished = 322,
};

// Errors and control codes count as failures. The statuses ok, again and handled do not.
constexpr bool failed(rip_status s) { return s >= rip_status::undefined; }
// Turns `handled` into ok, for callers who needn't know that nothing was left to do.
constexpr rip_status accepted(rip_status s) { return s == rip_status::handled ? rip_status::ok : s; }

#define RETURN_IF_FAILED(...)                                                                                          \
    do {                                                                                                               \
        if (const ::rip::rip_status status_ = (__VA_ARGS__); failed(status_))                                          \
            return status_;                                                                                            \
    } while (false)

// The words of immediates that are neither statuses nor names. Those of names follow.
enum immediate_word : uint64_t {
    word_null = 330,
    word_true = 338,
    word_false = 346,
    word_mark = 354,
    word_dict_mark = 358,
    word_no_value = 362,
    first_name_word = 370,
};

// A ps_value converts to this type by itself, so that it can stand in a `switch`.
enum class ps_word : uint64_t {};

// The two low bits tell the kind:
//   01  an integer of 62 bits (wider ones are boxed, see ps_number)
//   11  a real: its float is the upper half
//   10  a status, null, a boolean, a mark, or a name; bit 2 makes it executable
//   00  a pointer to a ps_object; or 0, which is the status ok and in records means "none"
class ps_value {
public:
    uint64_t bits;

    ps_value() = default;
    constexpr ps_value(rip_status s) : bits(static_cast<uint64_t>(s)) {}
    ps_value(const ps_object* o) : bits(reinterpret_cast<uintptr_t>(o)) {}
    static constexpr ps_value from_bits(uint64_t b) {
        ps_value v{rip_status::ok};
        v.bits = b;
        return v;
    }

    // The integer must fit 62 bits. ps_make_int takes any.
    static constexpr ps_value of_int(int64_t i) { return from_bits(static_cast<uint64_t>(i) << 2 | 1); }
    static constexpr ps_value of_real(float f) {
        return from_bits(static_cast<uint64_t>(std::bit_cast<uint32_t>(f)) << 32 | 3);
    }
    static constexpr ps_value of_bool(bool b) { return from_bits(b ? word_true : word_false); }

    constexpr bool is_int() const { return (bits & 3) == 1; }
    constexpr bool is_real() const { return (bits & 3) == 3; }
    // Immediates here are names, null, booleans, marks and statuses.
    constexpr bool is_immediate() const { return (bits & 3) == 2; }
    constexpr bool is_name() const { return (bits & 3) == 2 && bits >= first_name_word; }
    constexpr bool is_exec_name() const { return (bits & 7) == 6 && bits >= first_name_word; }
    constexpr bool is_executable_immediate() const { return (bits & 7) == 6; }
    constexpr bool is_null() const { return (bits & ~uint64_t{4}) == word_null; }
    constexpr bool is_bool() const { return is_true() || (bits & ~uint64_t{4}) == word_false; }
    constexpr bool is_true() const { return (bits & ~uint64_t{4}) == word_true; }
    // The mark that `<<` leaves counts too.
    constexpr bool is_mark() const { return (bits & ~uint64_t{4}) == word_mark || bits == word_dict_mark; }
    constexpr bool is_object() const { return (bits & 3) == 0 && bits != 0; }
    bool is_object(ps_type type) const;
    bool is_number() const; // Boxed integers count too.
    // These two tell an error or status from a result, where a function returns either.
    constexpr bool is_error() const { return is_status() && status() >= rip_status::undefined; }
    constexpr bool is_status() const {
        return bits == 0 || ((bits & 3) == 2 && bits <= static_cast<uint64_t>(rip_status::finished));
    }

    constexpr int64_t integer() const { return static_cast<int64_t>(bits) >> 2; }
    constexpr float real() const { return std::bit_cast<float>(static_cast<uint32_t>(bits >> 32)); }
    ps_object* object() const { return reinterpret_cast<ps_object*>(static_cast<uintptr_t>(bits)); }
    template<class T> T* as() const { return static_cast<T*>(object()); } // The caller has checked the type.
    constexpr rip_status status() const { return static_cast<rip_status>(bits); }

    // These two give the executable and the literal form of an immediate.
    constexpr ps_value executable() const { return from_bits(bits | 4); }
    constexpr ps_value literal() const { return from_bits(bits & ~uint64_t{4}); }

    constexpr explicit operator bool() const { return bits != 0; }
    constexpr operator ps_word() const { return static_cast<ps_word>(bits); }
    friend constexpr bool operator==(ps_value a, ps_value b) { return a.bits == b.bits; }
};

inline constexpr ps_value ps_null = ps_value::from_bits(word_null);
inline constexpr ps_value ps_true = ps_value::from_bits(word_true);
inline constexpr ps_value ps_false = ps_value::from_bits(word_false);
inline constexpr ps_value ps_mark = ps_value::from_bits(word_mark);
inline constexpr ps_value ps_dict_mark = ps_value::from_bits(word_dict_mark); // The operator `<<` leaves this mark.
// This word is no value. It marks an empty dictionary slot, a failed search, and the place beneath the operand stack.
inline constexpr ps_value ps_no_value = ps_value::from_bits(word_no_value);

// These are the bits of ps_object::attributes.
enum ps_attribute : uint32_t {
    attr_exec = 0x1,
    attr_write = 0x2,
    attr_read = 0x4,
    attr_access = 0x7,
    attr_global = 0x8,     // The object lives in global VM.
    attr_restored = 0x20,  // The save object has been restored, or a restore has changed the array or dictionary.
    attr_procedure = 0x40, // The object is an executable array.
    attr_operator = 0x100, // Executing the object calls its function.
    attr_packed = 0x200,   // The array is packed.
    attr_bottom = 0x400,   // The dictionary never leaves the dictionary stack.
};

// These are the types of objects. The missing numbers belong to immediates.
enum ps_type : uint8_t {
    type_operator = 0,
    type_dict = 2,
    type_font_id = 3,
    type_font = 4,
    type_number = 9,
    type_save = 10,
    type_gstate = 11,
    type_context = 12,
    type_path = 13,
    type_region = 14,
    type_lock = 15,
    type_condition = 16,
    type_halftone = 17,
    type_pattern = 18,
    type_form = 19,
    type_transfer = 20,
    type_display_list = 21,
    type_glyph_names = 22,
    type_crd = 23,
    type_cie_space = 24,
    type_cmap = 25,
    type_function = 26,
    type_pdf_file = 27,
    type_pdf_reference = 28,
    type_pdf_stream = 29,
    type_pdf_font = 30,
    type_slot_table = 31,
    type_user1 = 32, // The host may give these two types to objects of its own.
    type_user2 = 33,
    type_string = 34,
    type_file = 35,
    type_array = 36,
    type_page_params = 37,
    type_count = 38,
};

// Every object begins with this header. One thread at a time drives an instance, so the count needn't be atomic.
struct ps_object {
    uint32_t refs;
    uint32_t attributes;
    ps_type type;
    uint8_t sub_flags; // Each type uses these bits as it likes.
    uint16_t reserved;
    uint32_t birth; // This is the clock of `save` when the object was made; see vm.h.

    bool readable() const { return attributes & attr_read; }
    bool writable() const { return attributes & attr_write; }
    bool global() const { return attributes & attr_global; }
    bool executable() const { return attributes & (attr_exec | attr_procedure); }
};

// The bytes of a string follow its header, with a zero byte behind them. A substring points into its original.
struct ps_string : ps_object {
    uint32_t length;
    uint8_t* bytes;
    ps_string* owner; // A substring has its original here (counted). An original has null.

    std::string_view text() const { return {reinterpret_cast<const char*>(bytes), length}; }
};

// Arrays and dictionaries are containers. Those of one VM form a list, so that `restore` finds the ones that were made
// since the save.
struct ps_container : ps_object {
    ps_container *older, *newer;
};

// The items of an array or procedure follow its header. A subarray points into its original; see ps_array_original in
// vm.h.
struct ps_array : ps_container {
    uint32_t length;
    uint32_t saved; // An original notes the last save for which its items were set aside.
    ps_value* items;

    ps_value* begin() const { return items; }
    ps_value* end() const { return items + length; }
};
// These are bits of sub_flags. The first marks a subarray, whose field `older` is then its original (counted). The
// second marks an array in $error's errorinfo that an earlier error has left there.
inline constexpr uint8_t array_is_part = 1, array_is_old_errorinfo = 2;

// An integer of more than 62 bits is boxed in this object.
struct ps_number : ps_object {
    int64_t value;
};

// `cvs` and error messages show an operator's name. The operators of the tables are never freed. One that a program has
// made lives on for a while after its last reference went, because it may be running; see ps_free_spent_operators.
struct ps_operator : ps_object {
    rip_status (*run)(rip_context*, ps_object* self);
    ps_value name;
    int64_t variant;         // It tells apart operators that share a function. Otherwise it is -1.
    ps_value data;           // An operator that was made from a procedure or a string has it here (counted), or else 0.
    ps_operator* next_spent; // This links the operators that wait to be freed.
};
// These are bits of sub_flags: a program has made the operator, and it waits to be freed.
inline constexpr uint8_t operator_is_made = 1, operator_is_spent = 2;

// ps_unref calls this when the last reference goes. Each type has its own release function; see vm.h.
void ps_object_free(rip_context* ctx, ps_object* object);

inline void ps_ref(ps_object* o) { ++o->refs; }
inline ps_value ps_ref(ps_value v) {
    if (v.is_object())
        ++v.object()->refs;
    return v;
}
inline void ps_unref(rip_context* ctx, ps_object* o) {
    if (o && --o->refs == 0)
        ps_object_free(ctx, o);
}
inline void ps_unref(rip_context* ctx, ps_value v) {
    if (v.is_object() && --v.object()->refs == 0)
        ps_object_free(ctx, v.object());
}
// Stores the value in a slot that holds a reference. It takes over the new reference and releases the old one.
inline void ps_replace(rip_context* ctx, ps_value& slot, ps_value value) {
    const ps_value old = slot;
    slot = value;
    ps_unref(ctx, old);
}

// Every object begins with its header, so that a type that is merely named will do.
inline ps_value ps_counted(ps_value value) { return value; }
template<class T> ps_object* ps_counted(T* object) { return reinterpret_cast<ps_object*>(object); }

// An owner has one reference, and gives it back when it dies. A copy has a reference of its own. Prefer owners to pairs
// of ps_ref and ps_unref, except where the interpreter passes most of its time:
//
//     const ps_owner path(ctx, path_new(ctx, 64)); // takes over the caller's reference
//     record.clip = ps_share(ctx, ctx->gs->clip);  // adds one
//     record.clip = {};                            // gives it back
template<class Reference> class ps_owner { // of a ps_value, or of a pointer to an object
public:
    ps_owner() = default;
    ps_owner(rip_context* ctx, Reference owned) : context(ctx), reference(owned) {}
    ps_owner(const ps_owner& other) : ps_owner(ps_share(other.context, other.reference)) {}
    ps_owner(ps_owner&& other) noexcept : context(other.context), reference(other.release()) {}
    ~ps_owner() { ps_unref(context, ps_counted(reference)); }
    ps_owner& operator=(ps_owner other) noexcept {
        std::swap(context, other.context);
        std::swap(reference, other.reference);
        return *this;
    }

    Reference get() const { return reference; }
    operator Reference() const& { return reference; }
    operator Reference() const&& = delete; // It would outlive its owner.
    Reference operator->() const { return reference; }
    decltype(auto) operator*() const { return *reference; }
    explicit operator bool() const { return bool(reference); }
    // Hands the reference on.
    Reference release() { return std::exchange(reference, Reference{}); }

private:
    rip_context* context = nullptr;
    Reference reference{};
};
using ps_holder = ps_owner<ps_value>;

template<class Reference> ps_owner<Reference> ps_share(rip_context* ctx, Reference reference) {
    if (reference)
        ps_ref(ps_counted(reference));
    return {ctx, reference};
}

// Does the same as the other ps_replace. The slots of records that are copied as plain bytes hold references without an
// owner.
template<class T> void ps_replace(rip_context* ctx, T*& slot, ps_owner<T*> object) {
    ps_unref(ctx, ps_counted(std::exchange(slot, object.release())));
}

inline bool ps_value::is_object(ps_type type) const { return is_object() && object()->type == type; }
inline bool ps_value::is_number() const { return (bits & 1) || is_object(type_number); }

inline bool ps_is_string(ps_value v) { return v.is_object(type_string); }
inline bool ps_is_array(ps_value v) { return v.is_object(type_array); }
inline bool ps_is_dict(ps_value v) { return v.is_object(type_dict); }
inline bool ps_is_operator(ps_value v) { return v.is_object(type_operator); }
// Operators and executable arrays count as procedures.
inline bool ps_is_procedure(ps_value v) { return ps_is_operator(v) || (ps_is_array(v) && v.object()->executable()); }
inline bool ps_is_executable(ps_value v) {
    return v.is_object() ? v.object()->type != type_number && v.object()->executable() : (v.bits & 7) == 6;
}
// Only a value for which this is true may be stored into a global object.
inline bool ps_is_global(ps_value v) { return !v.is_object() || v.object()->global(); }

} // namespace rip
