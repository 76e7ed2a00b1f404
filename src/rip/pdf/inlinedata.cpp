// The data of an inline image as a file of its own, which ends in front of the EI. Filters know where their data end,
// but some writers leave out the end mark; what follows the image would then be taken for its data.
#include "rip/kernel/context.h"
#include "rip/kernel/filter.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <string_view>

namespace rip {
namespace {

constexpr size_t mark_size = 4; // EI between white space
// Data can look like the mark by chance, but hardly like the drawing commands behind it as well.
constexpr size_t looked_at = mark_size + 16;

bool is_space(uint8_t c) { return c == ' ' || c == '\n' || c == '\r' || c == '\t' || c == '\f' || c == 0; }

bool begins_with_end(std::string_view data) {
    const auto is_text = [](char c) { return (c >= ' ' && c < '~') || is_space(static_cast<uint8_t>(c)); };
    return data.size() >= mark_size - 1 && is_space(static_cast<uint8_t>(data[0])) && data.substr(1, 2) == "EI" &&
           (data.size() < mark_size || is_space(static_cast<uint8_t>(data[3]))) &&
           std::ranges::all_of(data.substr(0, looked_at), is_text);
}

// Its buffer is a part of the content's own, so that nothing is taken from there but what has been read here.
class inline_image_data final : public decode_filter {
public:
    file_step fill(rip_context* ctx) override {
        take_what_was_read();
        const int64_t before = avail;
        file_step got = file_step::ready;
        while (!at_end && avail == before) {
            const std::string_view data(reinterpret_cast<const char*>(source()->ptr),
                                        static_cast<size_t>(source()->avail));
            const size_t certain = got == file_step::end ? data.size() : data.size() - std::min(data.size(), looked_at);
            size_t next = static_cast<size_t>(avail);
            while (next < certain && !begins_with_end(data.substr(next)))
                ++next;
            at_end = next < certain || got == file_step::end;
            avail = static_cast<int64_t>(next);
            if (at_end || avail > before)
                break;
            got = input(ctx, before + static_cast<int64_t>(looked_at) + 1);
            if (got == file_step::wait || got == file_step::failed)
                break;
        }
        show();
        if (avail > before)
            return file_step::ready;
        return at_end ? file_step::end : got;
    }

    file_step close(rip_context* ctx, bool abandon) override {
        take_what_was_read();
        return decode_filter::close(ctx, abandon);
    }

private:
    void show() {
        ptr = base = source()->ptr;
        buf_size = avail;
        base_pos = source()->position();
    }
    void take_what_was_read() {
        if (base && source()->position() == base_pos)
            source()->take(ptr - base);
        base = nullptr;
    }
};

} // namespace

ps_value pdf_inline_data_new(rip_context* ctx, ps_value content) {
    return filter_decode_new(ctx, std::make_unique<inline_image_data>(), "SubFileDecode"_n, 0, content, rip_status::ok);
}

} // namespace rip
