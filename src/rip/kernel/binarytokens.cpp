// Binary tokens and binary object sequences: the compact form of PostScript programs.
#include "rip/kernel/scanner.h"

#include "rip/kernel/exec.h"
#include "rip/kernel/numbers.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace rip {

// Only a sequence with a 32-bit length can exceed this. scan_binary_token() checks it before it
// gathers the bytes.
static constexpr size_t longest_sequence = size_t{1} << 30;

// Fields in the byte order that the token tells.
struct field_reader {
    // Nothing here checks bounds: the caller makes sure that the bytes read are there.
    const uint8_t* bytes;
    bool little;

    uint16_t u16(size_t at) const {
        return static_cast<uint16_t>(little ? bytes[at] | bytes[at + 1] << 8 : bytes[at] << 8 | bytes[at + 1]);
    }
    // Both halves and their order follow `little`, so the bytes 1 2 3 4 give 0x04030201 or
    // 0x01020304.
    uint32_t u32(size_t at) const {
        uint32_t a = u16(at), b = u16(at + 2);
        return little ? a | b << 16 : a << 16 | b;
    }
    float real(size_t at) const { return std::bit_cast<float>(u32(at)); }
};

// A raw 384 with 8 fraction bits is the real 1.5; without fraction bits it stays an integer.
static ps_value fixed(int32_t raw, int fraction_bits) {
    return fraction_bits ? ps_value::of_real(std::ldexp(static_cast<float>(raw), -fraction_bits))
                         : ps_value::of_int(raw);
}

// The high bit tells only the byte order. Kinds 32 to 47 are 16-bit numbers. token_length() and
// token_decode() both rely on this size, so they agree on the count.
static size_t array_element_size(uint8_t representation) {
    int kind = representation & 127;
    return kind >= 32 && kind < 48 ? 2 : 4;
}

static ps_value array_element(uint8_t representation, const uint8_t* bytes) {
    int kind = representation & 127;
    field_reader in{bytes, (representation & 128) != 0};
    if (kind == 48)
        return ps_value::of_real(in.real(0));
    if (kind == 49)
        return ps_value::of_real(field_reader{bytes, true}.real(0));
    // The kind holds the number of fraction bits too: kind 40 is a 16-bit number with 8 of them.
    if (kind >= 32 && kind < 48)
        return fixed(static_cast<int16_t>(in.u16(0)), kind - 32);
    return fixed(static_cast<int32_t>(in.u32(0)), kind & 31);
}

// The length of the token that begins with these bytes, or of as much of it as tells more.
static size_t token_length(const uint8_t* b, size_t have) {
    // The first two bytes decide how much more must be seen, so the caller asks again after each
    // answer until it has enough.
    if (have < 2)
        return 2;
    switch (b[0]) {
    case 132:
    case 133:
    case 138:
    case 139:
    case 140:
        return 5;
    case 134:
    case 135:
        return 3;
    case 137:
        return b[1] & 32 ? 4 : 6;
    case 142:
        return size_t{2} + b[1];
    case 143:
    case 144:
        return have < 3 ? 3 : size_t{3} + field_reader{b, b[0] == 144}.u16(1);
    case 149:
        // For 16-bit elements and a count of 3 the answers are 2, then 4 for the header, then 4 +
        // 3 * 2 = 10.
        return have < 4 ? 4 : 4 + field_reader{b, (b[1] & 128) != 0}.u16(2) * array_element_size(b[1]);
    case 128:
    case 129:
    case 130:
    case 131: {
        field_reader in{b, (b[0] & 1) != 0};
        size_t header = b[1] ? 4 : 8;
        // The length in the header counts the header itself. Taking at least the header's size
        // keeps read_sequence() from subtracting more than there is.
        return have < header ? header : std::max<size_t>(header, b[1] ? in.u16(2) : in.u32(4));
    }
    default:
        return 2;
    }
}

// ----- names

static ps_value system_name(uint32_t index) { return ps_binary_sysname(index); }

// An index without a name gives a value that tests as false, which is how the callers here
// recognise it.
static ps_value user_name(rip_context* ctx, uint32_t index) {
    const ps_value name = ps_dict_get(ctx->scanner->user_names, ps_value::of_int(index));
    return name == ps_no_value ? ps_value(rip_status::ok) : name;
}

static ps_value name_token(rip_context* ctx, uint8_t token, uint8_t index) {
    bool system = token < 147;
    ps_value name = system ? system_name(index) : user_name(ctx, index);
    if (name)
        return token % 2 ? name : name.executable(); // the even ones are executable
    // An index without a name leaves a made-up one such as `user7` on the operand stack, next to
    // the error. If that push fails, its own error is returned instead.
    char text[24];
    snprintf(text, sizeof text, system ? "system%d" : "user%d", index);
    ps_value missing = ps_name_intern(ctx, text);
    if (!missing.is_error())
        if (rip_status error = ps_push(ctx, missing); failed(error))
            return error;
    return rip_status::undefined;
}

// ----- object sequences

namespace {

struct sequence_reader {
    rip_context* ctx;
    field_reader in; // the body: object records, then the strings
    size_t size;
    bool native_reals; // low byte first whatever the order of the rest
    size_t objects = 0;
    char reason[64] = "";
    ps_array* array = nullptr;
    ps_string* strings = nullptr;

    // Keeps the reason for the message that read_sequence() puts together once reading has failed.
    rip_status refuse(const char* why) {
        snprintf(reason, sizeof reason, "%s", why);
        return rip_status::syntaxerror;
    }
    // Where the strings begin, the objects end.
    rip_status count_objects(size_t top);
    ps_value name(size_t at, bool* named);
    ps_value object(size_t at);
    rip_status read(size_t top);
};

} // namespace

// The header counts only the outermost objects; those of nested arrays follow them, and the lowest
// string offset shows where they stop. In a body of 21 bytes whose second record names a string at
// 16, `limit` falls from 21 to 16 and there are 2 objects. Since the loop tests the falling limit,
// it doesn't take string bytes for records. A body of exactly `top` records needs no search.
rip_status sequence_reader::count_objects(size_t top) {
    size_t limit = size;
    if (size != top * 8)
        for (size_t at = 0; at + 8 <= limit; at += 8) {
            if (in.bytes[at + 1])
                return refuse("unused field not zero");
            int type = in.bytes[at] & 127;
            uint32_t length = in.u16(at + 2);
            // A name of length 0 or 0xffff holds an index instead of an offset, and an empty
            // string points nowhere. Neither may lower the limit.
            bool has_text = type == 5 ? length != 0 : (type == 3 || type == 6) && length != 0 && length != 0xffff;
            if (!has_text)
                continue;
            if (in.u32(at + 4) >> 31)
                return refuse("string out of bounds");
            // An offset past the end changes nothing here; name() and object() refuse it when they
            // come to the record.
            limit = std::min<size_t>(limit, in.u32(at + 4));
        }
    objects = limit / 8;
    return objects < top ? refuse("array too long") : rip_status::ok;
}

ps_value sequence_reader::name(size_t at, bool* named) {
    uint32_t length = in.u16(at + 2);
    uint32_t value = in.u32(at + 4);
    *named = false;
    // Length 0 means an index into the user names, 0xffff one into the system names.
    if (length == 0 || length == 0xffff) {
        ps_value found = length ? system_name(value) : user_name(ctx, value);
        if (found)
            return found;
        snprintf(reason, sizeof reason, length ? "system%d" : "user%d", static_cast<int>(value));
        return rip_status::undefined;
    }
    // Text must not reach into the records. `value` is compared with `size` first, so the
    // subtraction can't wrap around.
    if (value < objects * 8 || value > size || length > size - value)
        return refuse("string out of bounds");
    *named = true;
    return ps_name_intern(ctx, {reinterpret_cast<const char*>(in.bytes + value), length});
}

// Returns the element at this place, whose reference the caller owns.
ps_value sequence_reader::object(size_t at) {
    bool executable = in.bytes[at] & 128;
    uint32_t length = in.u16(at + 2);
    uint32_t value = in.u32(at + 4);
    // count_objects() skips its own test of this field when the body has nothing but the outermost
    // records.
    if (in.bytes[at + 1])
        return refuse("unused field not zero");
    switch (in.bytes[at] & 127) {
    case 0:
        return ps_null;
    case 1:
        return ps_value::of_int(static_cast<int32_t>(value));
    case 2:
        // For a number, the length field is the count of fraction bits; 0 means a floating-point
        // real.
        if (length)
            return fixed(static_cast<int32_t>(value), static_cast<int>(length));
        return ps_value::of_real(field_reader{in.bytes, in.little || native_reals}.real(at + 4));
    case 3: {
        bool named;
        ps_value found = name(at, &named);
        return found.is_error() || !executable ? found : found.executable();
    }
    case 4:
        return ps_value::of_bool(value != 0);
    case 5: {
        size_t start = objects * 8;
        if (length && (value < start || value > size || length > size - value))
            return refuse("string out of bounds");
        // Offsets count from the start of the body, but `strings` begins after the records: with 2
        // objects, offset 18 is its byte 2.
        ps_string* string =
            length ? ps_string_subrange(ctx, strings, value - start, length) : ps_string_new(ctx, 0, ctx->vm_mode);
        if (!string)
            return rip_status::VMerror;
        if (executable)
            string->attributes |= attr_exec;
        return string;
    }
    case 6: {
        bool named;
        ps_value key = name(at, &named);
        if (key.is_error())
            return key;
        // This kind of name is replaced by its value while the sequence is read, so it must be
        // defined by then. The added reference is the one the caller will own.
        const ps_value* found = ps_dstack_lookup(ctx->dstack, key);
        if (found)
            return ps_ref(*found);
        std::string_view text = ps_name_chars(ctx, key);
        snprintf(reason, sizeof reason, "%.*s", static_cast<int>(std::min<size_t>(text.size(), 60)), text.data());
        return rip_status::undefined;
    }
    case 9: {
        // The offset is in bytes and a record has 8, so 24 means element 3. The part is a view of
        // the one array that read() fills, so it may point to elements that are not read yet.
        size_t first = value / 8;
        if (length && (first > objects || length > objects - first))
            return refuse("array out of bounds");
        ps_array* part = length ? ps_array_subrange(ctx, array, first, length) : ps_array_new(ctx, 0, ctx->vm_mode);
        if (!part)
            return rip_status::VMerror;
        if (executable)
            scan_make_procedure(ctx, part);
        return part;
    }
    case 10:
        return ps_mark;
    default:
        return refuse("undefined object type");
    }
}

rip_status sequence_reader::read(size_t top) {
    if (rip_status error = count_objects(top); failed(error))
        return error;
    // Both must exist before the first object is read, because object() cuts nested arrays and
    // strings out of them. After a failure they stay in the reader, and read_sequence() lets go of
    // them.
    array = ps_array_new(ctx, objects, ctx->vm_mode);
    size_t start = objects * 8;
    strings = ps_string_from(ctx, {reinterpret_cast<const char*>(in.bytes + start), size - start}, ctx->vm_mode);
    if (!array || !strings)
        return rip_status::VMerror;
    for (size_t i = 0; i < objects; ++i) {
        ps_value element = object(i * 8);
        if (element.is_error())
            return element.status();
        array->items[i] = element;
    }
    return rip_status::ok;
}

static ps_value read_sequence(rip_context* ctx, const uint8_t* bytes, size_t length) {
    field_reader header{bytes, (bytes[0] & 1) != 0};
    size_t start = bytes[1] ? 4 : 8;
    // A count of zero in the second byte marks the long header, which has the count in 16 bits and
    // the length in 32.
    size_t top = bytes[1] ? bytes[1] : header.u16(2);
    sequence_reader reader{ctx, {bytes + start, header.little}, length - start, bytes[0] >= 130};
    rip_status status = reader.read(top);
    ps_array* result = reader.array;
    // The nested elements lie behind the outermost ones, so the result is a view of the first
    // `top`. The reader's own reference to the whole array is then given up.
    if (!failed(status) && top < reader.objects) {
        result = ps_array_subrange(ctx, reader.array, 0, top);
        ps_unref(ctx, reader.array);
        if (!result)
            status = rip_status::VMerror;
    }
    ps_unref(ctx, reader.strings);
    if (!failed(status)) {
        scan_make_procedure(ctx, result);
        return result;
    }
    if (result && result == reader.array) {
        // Parts of the array hold it, and it holds them.
        for (ps_value& element : *result)
            ps_unref(ctx, std::exchange(element, ps_null));
        ps_unref(ctx, result);
    }
    // Running out of memory is no fault of the sequence, so it gets no syntax message.
    if (status == rip_status::VMerror)
        return status;
    char text[192];
    snprintf(text, sizeof text, "bin obj seq, type = %d, elements = %d, size = %d, %s%s", bytes[0],
             static_cast<int>(reader.objects), static_cast<int>(length - start), reader.reason,
             status == rip_status::undefined ? "undefined" : "");
    rip_status pushed = scan_syntax_error(ctx, text);
    // A plain syntaxerror means that the message was taken, and the status from reading, perhaps
    // undefined, stands. Another error from the reporting itself goes first.
    return pushed == rip_status::syntaxerror ? status : pushed;
}

// ----- tokens

static ps_value token_decode(rip_context* ctx, const uint8_t* b, size_t length) {
    switch (b[0]) {
    case 132:
        return ps_value::of_int(static_cast<int32_t>(field_reader{b, false}.u32(1)));
    case 133:
        return ps_value::of_int(static_cast<int32_t>(field_reader{b, true}.u32(1)));
    case 134:
        return ps_value::of_int(static_cast<int16_t>(field_reader{b, false}.u16(1)));
    case 135:
        return ps_value::of_int(static_cast<int16_t>(field_reader{b, true}.u16(1)));
    case 136:
        return ps_value::of_int(static_cast<int8_t>(b[1]));
    case 137: {
        field_reader in{b, (b[1] & 128) != 0};
        // With a second byte of 40, bit 32 chooses 16 bits and the rest gives 8 fraction bits: the
        // bytes 1 and 128 make 384, hence 1.5.
        int32_t raw = b[1] & 32 ? static_cast<int16_t>(in.u16(2)) : static_cast<int32_t>(in.u32(2));
        return fixed(raw, b[1] & 31);
    }
    case 138:
        return ps_value::of_real(field_reader{b, false}.real(1));
    case 139:
    case 140:
        return ps_value::of_real(field_reader{b, true}.real(1));
    case 141:
        return ps_value::of_bool(b[1] != 0);
    case 142:
    case 143:
    case 144: {
        size_t header = b[0] == 142 ? 2 : 3;
        ps_string* string =
            ps_string_from(ctx, {reinterpret_cast<const char*>(b + header), length - header}, ctx->vm_mode);
        return string ? ps_value(string) : ps_value(rip_status::VMerror);
    }
    case 149: {
        size_t size = array_element_size(b[1]);
        // The length comes from token_length(), so the division leaves no remainder: (10 - 4) / 2
        // is 3 elements.
        size_t count = (length - 4) / size;
        ps_array* array = ps_array_new(ctx, count, ctx->vm_mode);
        if (!array)
            return rip_status::VMerror;
        for (size_t i = 0; i < count; ++i)
            array->items[i] = array_element(b[1], b + 4 + i * size);
        return array;
    }
    default:
        return name_token(ctx, b[0], b[1]);
    }
}

// Gathers the token's bytes in `state.text`, which outlasts the call. When the file's buffer runs
// dry, scan_more goes back to the caller, and the next call carries on with the bytes already
// there.
ps_value scan_binary_token(rip_context* ctx, scan_state& state) {
    file_body* f = state.file->body;
    std::string& text = state.text;
    const auto* bytes = reinterpret_cast<const uint8_t*>(text.data());
    for (;;) {
        size_t wanted = token_length(bytes, text.size());
        if (text.size() >= wanted)
            break;
        if (f->avail <= 0)
            return state.ended ? ps_value(scan_syntax_error(ctx, "binary token")) : scan_more;
        if (wanted > longest_sequence)
            return rip_status::limitcheck;
        // No more than the wanted bytes are taken, so whatever follows the token stays in the
        // file's buffer.
        auto n = std::min(wanted - text.size(), static_cast<size_t>(f->avail));
        text.append(reinterpret_cast<const char*>(f->ptr), n);
        f->take(static_cast<int64_t>(n));
        // Appending may have moved the text.
        bytes = reinterpret_cast<const uint8_t*>(text.data());
    }
    bool is_sequence = bytes[0] < 132;
    ps_value token = is_sequence ? read_sequence(ctx, bytes, text.size()) : token_decode(ctx, bytes, text.size());
    // Decoding reads from this text, so it can be emptied only now. The next token must find it
    // empty.
    text.clear();
    // A sequence runs at once only outside procedures and when the scanner executes what it reads.
    // Otherwise it is delivered like any other token.
    if (!is_sequence || token.is_error() || state.depth || !state.executes)
        return scan_deliver(ctx, state, token);
    state.step = scan_step::between;
    // Keeps the procedure alive while it runs, and drops the reference on return.
    ps_holder held(ctx, token);
    rip_status status = ps_exec(ctx, token);
    return status == rip_status::ok ? scan_go_on : ps_value(status);
}

// ----- defineusername

static rip_status op_defineusername(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    int32_t index;
    if (!ctx->op->is_name() || !ps_get_index(ctx->op[-1], &index))
        return rip_status::typecheck;
    if (index < 0)
        return rip_status::rangecheck;
    // An index can be given a name only once.
    if (user_name(ctx, static_cast<uint32_t>(index)))
        return rip_status::invalidaccess;
    RETURN_IF_FAILED(ps_dict_put(ctx, ctx->scanner->user_names, ps_value::of_int(index), *ctx->op));
    // The operands go only after the name is stored, so an error leaves them on the stack.
    ctx->op -= 2;
    return rip_status::ok;
}

const operator_row binary_operators[] = {{"defineusername", op_defineusername}, {}};

} // namespace rip
