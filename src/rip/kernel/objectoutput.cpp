// Operators that write objects as binary object sequences.
#include "rip/kernel/exec.h"
#include "rip/kernel/fileglobals.h"
#include "rip/kernel/numbers.h"

#include <bit>
#include <span>
#include <string>

namespace rip {

namespace {

constexpr uint32_t most_bytes = 65536, most_top_bytes = 65528; // of entries and text; of the top objects' entries
constexpr uint8_t error_tag = 250;
constexpr uint32_t header_bytes = 8, entry_bytes = 8;

enum entry_type : uint8_t {
    entry_null = 0,
    entry_integer = 1,
    entry_real = 2,
    entry_name = 3,
    entry_boolean = 4,
    entry_string = 5,
    entry_array = 9,
    entry_mark = 10,
};

// Builds one sequence in two passes: measure adds up the sizes and refuses what can't be written,
// then put_all fills in entries whose places are fixed while text grows behind them. The sums of
// measure aren't reset, so a second sequence needs a new instance.
class sequence {
public:
    // Formats 1 to 4 give type bytes 128 to 131, and the odd ones put the highest byte first.
    sequence(const rip_context* ctx, uint8_t format) : context(ctx), type_byte(127 + format), big_endian(format % 2) {}

    rip_status encode(std::span<const ps_value> objects, uint8_t tag) {
        if (objects.size() * entry_bytes > most_top_bytes)
            return rip_status::limitcheck;
        if (rip_status error = measure(objects); failed(error))
            return error;
        // The zeros from resize stay where nothing is written, such as header byte 1, which tells
        // readers that this is the long header.
        bytes.resize(header_bytes + entry_end);
        free_entry = 0;
        put_all(objects);
        bytes[0] = static_cast<char>(type_byte);
        put(2, 2, static_cast<uint32_t>(objects.size()));
        put(4, 4, static_cast<uint32_t>(bytes.size()));
        // The tag belongs to the first entry alone. There must be at least one object, or this
        // byte would lie beyond the buffer.
        bytes[header_bytes + 1] = static_cast<char>(tag);
        return rip_status::ok;
    }

    std::string bytes;

private:
    const rip_context* context;
    int type_byte;
    bool big_endian;
    uint32_t entry_end = 0, text_bytes = 0, free_entry = 0; // offsets from the end of the header

    std::string_view text_of(ps_value v) const {
        return ps_is_string(v) ? v.as<ps_string>()->text() : ps_name_chars(context, v);
    }

    // An array in itself ends at the limit.
    rip_status measure(std::span<const ps_value> objects) {
        entry_end += static_cast<uint32_t>(objects.size()) * entry_bytes;
        for (ps_value v : objects) {
            if (ps_is_operator(v))
                v = v.as<ps_operator>()->name;
            // Heap objects other than text, arrays and numbers are refused below, so put_object
            // doesn't meet a dictionary or a file.
            if (v.is_name() || ps_is_string(v)) {
                // Checked before the cast, so that the 32-bit sums can't wrap round.
                if (text_of(v).size() > most_bytes)
                    return rip_status::limitcheck;
                text_bytes += static_cast<uint32_t>(text_of(v).size());
            } else if (v.is_object() && !ps_is_array(v) && !v.is_number())
                return rip_status::typecheck;
            // Checked before going down: an array that holds just itself adds 8 bytes a level and
            // is stopped here after about 8192 levels.
            if (entry_end + text_bytes > most_bytes)
                return rip_status::limitcheck;
            if (ps_is_array(v)) {
                auto* array = v.as<ps_array>();
                if (array->length > most_bytes / entry_bytes)
                    return rip_status::limitcheck;
                if (rip_status error = measure({array->items, array->length}); failed(error))
                    return error;
            }
        }
        return rip_status::ok;
    }

    // The lowest byte is taken first and goes last in big-endian order: 0x0102 in two bytes
    // becomes 01 02 there and 02 01 otherwise.
    void put(size_t at, int size, uint32_t value) {
        for (int i = 0; i < size; ++i)
            bytes[at + static_cast<size_t>(big_endian ? size - 1 - i : i)] = static_cast<char>(value >> 8 * i);
    }

    void put_entry(uint32_t at, bool executable, entry_type type, size_t length, uint32_t value) {
        bytes[header_bytes + at] = static_cast<char>(type | (executable ? 0x80 : 0));
        // measure has kept the length below 65536, because the entry itself takes 8 of the
        // permitted bytes, so two bytes hold it.
        put(header_bytes + at + 2, 2, static_cast<uint32_t>(length));
        put(header_bytes + at + 4, 4, value);
    }

    // Readers expect the real numbers of the native formats to have their lowest byte first.
    uint32_t real_bits(float value) const {
        // Format 3 has type byte 130 and puts high bytes first, so the bits are swapped
        // beforehand: 1.0 is 0x3F800000, becomes 0x0000803F, and put writes 00 00 80 3F.
        constexpr int first_native = 130;
        const auto bits = std::bit_cast<uint32_t>(value);
        return type_byte >= first_native && big_endian ? __builtin_bswap32(bits) : bits;
    }

    void put_all(std::span<const ps_value> objects) {
        // Takes a block for this whole level before an element is written. The entries of nested
        // arrays then land behind it, and the elements of one array stay together, as its offset
        // and length require.
        uint32_t at = free_entry;
        free_entry += static_cast<uint32_t>(objects.size()) * entry_bytes;
        for (ps_value v : objects) {
            put_object(at, v);
            at += entry_bytes;
        }
    }

    void put_object(uint32_t at, ps_value v) {
        bool executable = ps_is_executable(v);
        if (ps_is_operator(v)) {
            // An operator goes out as an executable name, whatever the flag of the name itself.
            v = v.as<ps_operator>()->name;
            executable = true;
        }
        if (v.is_int() || v.is_object(type_number))
            put_entry(at, false, entry_integer, 0,
                      static_cast<uint32_t>(v.is_int() ? v.integer() : v.as<ps_number>()->value));
        else if (v.is_real())
            put_entry(at, false, entry_real, 0, real_bits(v.real()));
        else if (v.is_bool())
            put_entry(at, executable, entry_boolean, 0, v.is_true());
        else if (v.is_null())
            put_entry(at, executable, entry_null, 0, 0);
        else if (v.is_name() || ps_is_string(v)) {
            std::string_view text = text_of(v);
            // The text will begin where the buffer ends now, so the entry has to be written before
            // the text is appended.
            put_entry(at, executable, v.is_name() ? entry_name : entry_string, text.size(),
                      static_cast<uint32_t>(bytes.size()) - header_bytes);
            bytes += text;
        } else if (ps_is_array(v)) {
            auto* array = v.as<ps_array>();
            // free_entry is where put_all will place the elements, so it has to be read before
            // that call. A lone array at the top gets offset 8.
            put_entry(at, executable, entry_array, array->length, free_entry);
            put_all({array->items, array->length});
        } else
            put_entry(at, executable, entry_mark, 0, 0);
    }
};

// Writes the n operands from `first` on; then all from `first_operand` on are popped.
rip_status write_objects(rip_context* ctx, ps_value file, const ps_value* first, size_t n, uint8_t tag, int operands,
                         ps_object* self) {
    sequence encoded(ctx, ctx->object_format);
    if (rip_status error = encoded.encode({first, n}, tag); failed(error))
        return error;
    if (!ps_is_file(file) || ps_as_file(file)->body->closed)
        return rip_status::ioerror;
    ps_string* text = ps_string_from(ctx, encoded.bytes, 0);
    if (!text)
        return rip_status::VMerror;
    // The stack may hold the last reference to the file, so it gets another one before the pop.
    ps_ref(file);
    ps_pop(ctx, operands);
    return ps_write_text(ctx, ps_as_file(file), text, static_cast<ps_operator*>(self)->name);
}

// Checks what printobject and writeobject share, in this order: a binary format is chosen, the
// operands are there, the top one is a number from 0 to 255. The tag is stored even when it is out
// of range, so it counts only if the result is ok.
rip_status tag_operand(rip_context* ctx, int operands, uint8_t* tag) {
    if (ctx->object_format == 0)
        return rip_status::undefined;
    if (!ps_has_operands(ctx, operands))
        return rip_status::stackunderflow;
    int32_t value;
    if (!ps_get_index(*ctx->op, &value))
        return rip_status::typecheck;
    *tag = static_cast<uint8_t>(value);
    return value >= 0 && value <= 255 ? rip_status::ok : rip_status::rangecheck;
}

rip_status op_printobject(rip_context* ctx, ps_object* self) {
    uint8_t tag;
    if (rip_status error = tag_operand(ctx, 2, &tag); failed(error))
        return error;
    return write_objects(ctx, ctx->std_out, ctx->op - 1, 1, tag, 2, self);
}

rip_status op_writeobject(rip_context* ctx, ps_object* self) {
    uint8_t tag;
    if (rip_status error = tag_operand(ctx, 3, &tag); failed(error))
        return error;
    ps_value file = ctx->op[-2];
    if (!ps_is_file(file))
        return rip_status::typecheck;
    if (!file.object()->writable())
        return rip_status::invalidaccess;
    return write_objects(ctx, file, ctx->op - 1, 1, tag, 3, self);
}

rip_status op_printerrorobject(rip_context* ctx, ps_object* self) {
    if (!ps_has_operands(ctx, 4))
        return rip_status::stackunderflow;
    return write_objects(ctx, ctx->std_out, ctx->op - 3, 4, error_tag, 4, self);
}

} // namespace

const operator_row object_output_operators[] = {
    {"printobject", op_printobject},
    {"writeobject", op_writeobject},
    {"printerrorobject", op_printerrorobject},
    {},
};

} // namespace rip
