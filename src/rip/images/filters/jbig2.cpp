/*
 * Turns a run of JBIG2 segments into the bitmap of one page. read() walks through the data;
 * read_segment() parses a header, cuts out the bytes that belong to it and has decode_segment()
 * either draw on the page or return a result that is kept under the segment's number. Later
 * segments get at those results through find_referred(), so what is referred to has to come first.
 * Trouble inside a segment is noted and the walk goes on behind it, while trouble in a header ends
 * the walk. Running sums of pixels and costs limit what small data can demand.
 */
#include "rip/images/filters/jbig2.h"

#include "platform/memory.h"

#include <algorithm>
#include <utility>

namespace rip {

jbig2_bitmap::jbig2_bitmap(int64_t w, int64_t h, bool black) { resize(w, h, black); }

// Rows that are already there survive only if the width stays the same, since the stride follows
// from it. New rows get the given colour, padding bits included. A width of 10 gives a stride of 2
// bytes, with 6 bits of padding.
void jbig2_bitmap::resize(int64_t w, int64_t h, bool black) {
    // A few bytes can describe a blank page of any size. A scanned roll of 36 inches by 100 feet has 490 MB at 300 dpi.
    static const int64_t most_bytes =
        std::max(int64_t{512} << 20, static_cast<int64_t>(platform::physical_memory() / 32));
    constexpr int64_t most_empty_rows = 1 << 16; // They take no memory, but time.
    // The tests of the single sides come first, so that the product after them can't overflow 64
    // bits.
    if (w < 0 || h < 0 || w > INT32_MAX - 64 || h > INT32_MAX || (w + 7) / 8 * h > most_bytes ||
        (w == 0 && h > most_empty_rows))
        throw jbig2_trouble{"Image is too large"};
    width = static_cast<int32_t>(w);
    height = static_cast<int32_t>(h);
    stride = static_cast<size_t>((w + 7) / 8);
    bits.resize(stride * static_cast<size_t>(h), black ? uint8_t(0xff) : uint8_t(0));
}

// Goes over the bytes of this bitmap that the source touches and shifts the source's pixels into
// line with them. The sums are made in 64 bits, because a corner read from the data may lie near
// the ends of the 32-bit range.
int64_t jbig2_bitmap::compose(const jbig2_bitmap& source, int64_t x, int64_t y, jbig2_operator op) {
    const int64_t left = std::max<int64_t>(x, 0), right = std::min<int64_t>(x + source.width, width);
    const int64_t top = std::max<int64_t>(y, 0), bottom = std::min<int64_t>(y + source.height, height);
    if (left >= right || top >= bottom)
        return 0;
    for (int64_t to_y = top; to_y < bottom; ++to_y) {
        uint8_t* to = row(static_cast<int32_t>(to_y));
        const uint8_t* from = source.row(static_cast<int32_t>(to_y - y));
        for (int64_t byte = left / 8; byte <= (right - 1) / 8; ++byte) {
            // The source's eight pixels that come here.
            const int64_t first = byte * 8 - x;
            // This rounds down, where a plain division would round towards zero. For first = -3 it
            // gives byte -1, for -8 also -1, and for -9 it gives -2.
            const int64_t at = first >= 0 ? first / 8 : -1 - (-first - 1) / 8;
            // The bytes on either side of a source row read as white, since at can be -1 and at +
            // 1 can be the stride.
            const auto piece = [&](int64_t i) {
                return i >= 0 && i < static_cast<int64_t>(source.stride) ? unsigned{from[i]} : 0u;
            };
            // Two neighbouring source bytes form 16 bits, from which the wanted eight are cut.
            // With x = 3 and byte 0, first is -3 and at is -1, so the shift is 8 - 5 = 3 and the
            // source's pixel 0 lands on pixel 3.
            const unsigned pixels = (piece(at) << 8 | piece(at + 1)) >> (8 - (first - at * 8)) & 0xff;
            // The mask keeps pixels outside left and right as they were, also when both ends fall
            // into one byte. For left = 3 and right = 6 it is 0x1f & 0x3fc = 0x1c, which stands
            // for pixels 3, 4 and 5.
            unsigned mask = 0xff;
            if (byte == left / 8)
                mask &= 0xffu >> left % 8;
            if (byte == (right - 1) / 8)
                mask &= 0xffu << (7 - (right - 1) % 8);
            const unsigned old = to[byte];
            unsigned made = old;
            switch (op) {
            case jbig2_operator::or_:
                made = old | pixels;
                break;
            case jbig2_operator::and_:
                made = old & pixels;
                break;
            case jbig2_operator::xor_:
                made = old ^ pixels;
                break;
            case jbig2_operator::xnor:
                made = ~(old ^ pixels);
                break;
            case jbig2_operator::replace:
                made = pixels;
                break;
            }
            // The mask also removes the high bits that ~ sets for xnor, and any padding bits of
            // the source behind its last column.
            to[byte] = static_cast<uint8_t>((old & ~mask) | (made & mask));
        }
    }
    return (right - left) * (bottom - top);
}

// Composing at the negated corner moves pixel x, y to 0, 0. What lies outside this bitmap stays
// white, as the result starts out white. The corner is widened before it is negated, because
// INT32_MIN has no positive counterpart in 32 bits.
jbig2_bitmap jbig2_bitmap::part(int32_t x, int32_t y, int32_t w, int32_t h) const {
    jbig2_bitmap result(w, h);
    result.compose(*this, -int64_t{x}, -int64_t{y}, jbig2_operator::replace);
    return result;
}

// Reads whole bytes and pays no heed to bit, so call align() first if single bits were read
// before. More than four bytes would push the first ones out of the value.
uint32_t jbig2_reader::number(int bytes) {
    uint32_t value = 0;
    for (uint8_t byte : take(static_cast<size_t>(bytes)))
        value = value << 8 | byte;
    return value;
}

// Bits may span bytes: with bit = 6, a count of 4 takes the last two bits of one byte and the
// first two of the next. A count of 0 gives 0 even at the end of the data.
uint32_t jbig2_reader::read_bits(int count) {
    uint32_t value = 0;
    for (; count > 0; --count) {
        if (data.empty())
            throw jbig2_trouble{"Data end too early"};
        value = value << 1 | (data[0] >> (7 - bit) & 1u);
        if (++bit == 8) {
            bit = 0;
            data = data.subspan(1);
        }
    }
    return value;
}

void jbig2_reader::align() {
    // read_bits() leaves bit above 0 only while the byte it belongs to is still in data, so there
    // is a byte to drop here. At a byte boundary nothing is skipped.
    if (bit) {
        bit = 0;
        data = data.subspan(1);
    }
}

// The size is tested before anything moves, so a failed call leaves the reader where it was. The
// span points into the caller's data and copies nothing.
std::span<const uint8_t> jbig2_reader::take(size_t count) {
    if (data.size() < count)
        throw jbig2_trouble{"Data end too early"};
    const auto taken = data.first(count);
    data = data.subspan(count);
    return taken;
}

// The part inherits the flags and the listener, while this reader moves on behind it.
jbig2_reader jbig2_reader::take_part(size_t count) {
    jbig2_reader part = *this;
    part.data = take(count);
    return part;
}

// The decoder starts at the first byte of data whatever bit says, and this reader doesn't move.
mq_decoder jbig2_reader::arithmetic_decoder(int64_t pixels_without_data) const {
    mq_decoder decoder(data);
    decoder.allowance = is_cut_short ? 0 : pixels_without_data;
    decoder.between_rows = between_rows;
    return decoder;
}

// ----- segments

void jbig2_decoder::read(std::span<const uint8_t> data) {
    static constexpr uint8_t file_start[] = {0x97, 'J', 'B', '2', '\r', '\n', 0x1a, '\n'};
    constexpr int most_damaged_segments = 16; // Each can take a while.
    jbig2_reader in{data};
    try {
        // More than 9 bytes means that the flags behind the eight bytes of the signature can be
        // read as well.
        if (data.size() > 9 && std::equal(std::begin(file_start), std::end(file_start), data.begin())) {
            in.take(8);
            const uint32_t flags = in.number(1);
            if (!(flags & 1))
                throw jbig2_trouble{"Files with all headers in front aren't supported"};
            if (!(flags & 2))
                in.number(4); // pages
        }
        // Damage within a segment doesn't arrive here, as read_segment() notes it itself. Since
        // ended and the count of damaged segments outlive the call, a later call with more data
        // reads nothing once either has stopped the loop.
        while (!in.data.empty() && !ended && damaged_segments < most_damaged_segments && read_segment(in)) {
        }
    } catch (const jbig2_trouble& trouble) { // in a header, so nobody knows where the next segment begins
        note_damage(trouble);
    }
    // Regions that don't go to the page at once wait for a refinement that does, and symbols and patterns for a region.
    const bool has_waiting_region =
        std::ranges::any_of(segments, [](const auto& s) { return s.second.region != nullptr; });
    // Symbols and patterns count only if they came after the page's information, so reading global
    // segments alone notes nothing. A blank page that has such marks but was properly ended isn't
    // taken for damaged either.
    if (started && blank && (has_waiting_region || (has_own_marks && !ended)) && !first_damage)
        note_damage({"Data end too early"});
}

const jbig2_bitmap& jbig2_decoder::page() const {
    if (!started)
        throw jbig2_trouble{first_damage ? first_damage : "No page"};
    return bitmap;
}

jbig2_bitmap jbig2_decoder::take_page() {
    // This call is made for its check alone: it throws when there is no page.
    static_cast<void>(page());
    // started stays true, so page() would hand out a bitmap that has been moved from. Take the
    // page last.
    return std::move(bitmap);
}

// Only the pointer is kept, so messages must outlive the decoder, as string literals do. Later
// troubles are counted but don't replace the first message.
void jbig2_decoder::note_damage(const jbig2_trouble& trouble) {
    ++damaged_segments;
    if (!first_damage)
        first_damage = trouble.message;
}

namespace {

// A region's type is the first of its four plus 2 if it goes to the page at once, and plus 1 if it is lossless.
enum segment_type : int {
    symbol_dictionary_segment = 0,
    first_text_region = 4,
    pattern_dictionary_segment = 16,
    first_halftone_region = 20,
    first_generic_region = 36,
    immediate_generic_region = 38,
    first_refinement_region = 40,
    page_information_segment = 48,
    end_of_page_segment = 49,
    end_of_stripe_segment = 50,
    table_segment = 53,
};

bool is_region(int type) {
    // Clearing the two low bits leads from each variant to the first of its four: 38 and 39 both
    // give 36.
    const int first = type & ~3;
    return first == first_text_region || first == first_halftone_region || first == first_generic_region ||
           first == first_refinement_region;
}

const char* message_without_page(int region_type) {
    switch (region_type & ~3) {
    case first_text_region:
        return "Bad text region segment";
    case first_halftone_region:
        return "Bad halftone region segment";
    case first_generic_region:
        return "Bad generic region segment";
    default:
        return "Bad refinement region segment";
    }
}

// A generic region that was written before its size was known ends with a marker and its number of rows.
size_t find_segment_length(int type, std::span<const uint8_t> data) {
    // The region's size, place and operator take 4 * 4 + 1 = 17 bytes, and the flags of the
    // generic region follow.
    constexpr size_t flags_at = 17;
    if (type != immediate_generic_region || data.size() <= flags_at)
        throw jbig2_trouble{"Bad segment length"};
    const uint8_t mmr_end[] = {0, 0}, coded_end[] = {0xff, 0xac};
    // The lowest flag tells facsimile data from arithmetically coded data, and each has its own
    // end marker.
    const uint8_t* marker = data[flags_at] & 1 ? mmr_end : coded_end;
    // The 6 covers two bytes of marker and four for the number of rows: a marker at 100 gives a
    // length of 106. Without a marker the search stops at the end, and the length comes out 6
    // bytes larger than the data, which callers notice as data that end too early.
    return static_cast<size_t>(std::search(data.begin() + flags_at + 1, data.end(), marker, marker + 2) -
                               data.begin()) +
           6;
}

// Needs at least one byte in the reader; read_header() has that because its callers test for
// smallest_header. The numbers are collected one by one without reserving memory, so an absurd
// count fails when the data run out.
std::vector<uint32_t> read_references(jbig2_reader& in, uint32_t own_number) {
    uint32_t count = in.data[0] >> 5;
    // A 7 in the top three bits announces the long form: a count of 29 bits, then count + 1 single
    // bits in whole bytes. For a count of 8 these are 9 bits, thus 8 / 8 + 1 = 2 bytes.
    if (count == 7) {
        count = in.number(4) & 0x1fffffff;
        in.take(count / 8 + 1);
    } else {
        in.number(1);
    }
    // The size of the references depends on the segment's own number: segment 256 uses one byte
    // for each, 257 uses two and 65537 uses four.
    int number_bytes = own_number <= 256 ? 1 : 2;
    if (own_number > 65536)
        number_bytes = 4;
    std::vector<uint32_t> numbers;
    for (; count > 0; --count)
        numbers.push_back(in.number(number_bytes));
    return numbers;
}

struct segment_header {
    uint32_t number;
    int type;
    std::vector<uint32_t> references;
    uint32_t length;
};
// Number 4, flags 1, references 1, page 1 and length 4 make 11 bytes.
constexpr size_t smallest_header = 11;
constexpr uint32_t unknown_length = 0xffffffff;

segment_header read_header(jbig2_reader& in) {
    segment_header header{};
    header.number = in.number(4);
    const uint32_t flags = in.number(1);
    header.type = flags & 63;
    header.references = read_references(in, header.number);
    in.number(flags & 0x40 ? 4 : 1); // page
    header.length = in.number(4);
    return header;
}

} // namespace

// Steps from header to header without decoding anything. It stops at the end of the page, whose
// own length isn't tested, and a rest too short for a header counts as fine.
bool jbig2_keeps_its_lengths(std::span<const uint8_t> segments) {
    jbig2_reader in{segments};
    try {
        while (in.data.size() >= smallest_header) {
            const segment_header header = read_header(in);
            if (header.type == end_of_page_segment)
                break;
            in.take(header.length == unknown_length ? find_segment_length(header.type, in.data) : header.length);
        }
        return true;
    } catch (const jbig2_trouble&) {
        return false;
    }
}

// The pointers to dictionaries, patterns and the region borrow from segments and hold only until
// their entries are erased. Tables are shared instead. Of several patterns or regions, the first
// one referred to counts.
jbig2_referred jbig2_decoder::find_referred(std::span<const uint32_t> numbers) const {
    jbig2_referred referred;
    referred.refines_single_instances = refines_single_instances;
    for (uint32_t number : numbers) {
        auto found = segments.find(number);
        // A damaged segment has left no entry, so the ones that refer to it fail here in turn.
        if (found == segments.end())
            throw jbig2_trouble{"Bad segment reference"};
        const segment& other = found->second;
        if (other.symbols)
            referred.dictionaries.push_back(other.symbols.get());
        if (other.table)
            referred.tables.push_back(other.table);
        if (other.patterns && !referred.patterns)
            referred.patterns = other.patterns.get();
        if (other.region && !referred.region)
            referred.region = other.region.get();
    }
    return referred;
}

// Returns false when nothing is left but what some writers fill up their data with.
bool jbig2_decoder::read_segment(jbig2_reader& in) {
    if (in.data.size() < smallest_header) {
        if (std::ranges::any_of(in.data, [](uint8_t byte) { return byte && byte != '\r' && byte != '\n'; }))
            throw jbig2_trouble{"Data end too early"};
        return false;
    }
    const segment_header header = read_header(in);
    size_t length = header.length;
    uint32_t rows = UINT32_MAX;
    if (length == unknown_length) {
        length = find_segment_length(header.type, in.data);
        // The true number of rows is in the last four bytes. If no marker was found, rows keeps
        // its maximum and the height in the region's header holds.
        if (length <= in.data.size())
            rows = static_cast<uint32_t>(jbig2_reader{in.data.subspan(length - 4)}.number(4));
    }
    // What is cut short still shows its beginning. Some encoders leave out the marker behind the last segment's data.
    constexpr size_t marker_size = 2;
    // With a length of 100, 98 bytes still pass as whole, but 97 are cut short.
    const bool is_cut_short = length > in.data.size() + marker_size;
    bool has_wrong_bits = false;
    // Taking the bytes moves the outer reader to the next segment before any decoding, so a
    // failure inside can't make it lose its place.
    const jbig2_reader data{.data = in.take(std::min(length, in.data.size())),
                            .is_cut_short = is_cut_short,
                            .has_wrong_bits = &has_wrong_bits,
                            .between_rows = between_rows ? &between_rows : nullptr};
    // The old result goes first: if a number comes again and its new segment is damaged, nobody
    // should find the former one under it.
    segments.erase(header.number);
    constexpr int64_t pixels_for_segment = 1000;
    data.let_others_in(pixels_for_segment);
    try {
        // The right side is evaluated before the entry is made, so no entry appears when decoding
        // throws. A segment that is cut short but could be decoded is stored before its damage is
        // reported.
        segments[header.number] = decode_segment(header.type, data, find_referred(header.references), rows);
        if (is_cut_short)
            throw jbig2_trouble{"Data end too early"};
    } catch (const jbig2_trouble& trouble) {
        note_damage(trouble);
    }
    // Wrong bits yield a message but don't count towards the limit of damaged segments.
    if (has_wrong_bits && !first_damage)
        first_damage = "Wrong bits in the data";
    return true;
}

jbig2_decoder::segment jbig2_decoder::decode_segment(int type, jbig2_reader data, const jbig2_referred& referred,
                                                     uint32_t most_rows) {
    // White or empty symbols and patterns need memory, but almost no data. The lines of a table take two bits each.
    constexpr int64_t most_in_dictionaries = int64_t{1} << 31;
    // The sum is tested before a dictionary is read, so the one that crosses the limit is kept and
    // the next is refused. Regions are still decoded after that.
    if (dictionary_cost > most_in_dictionaries &&
        (type == symbol_dictionary_segment || type == pattern_dictionary_segment || type == table_segment))
        throw jbig2_trouble{"Dictionaries are too large"};
    segment result;
    switch (type) {
    case symbol_dictionary_segment:
        result.symbols = std::make_unique<jbig2_symbol_dictionary>(jbig2_read_symbol_dictionary(data, referred));
        dictionary_cost += result.symbols->cost;
        has_own_marks |= started && !result.symbols->symbols.empty();
        break;
    case pattern_dictionary_segment:
        result.patterns = std::make_unique<jbig2_pattern_dictionary>(jbig2_read_pattern_dictionary(data));
        dictionary_cost += result.patterns->cost;
        has_own_marks |= started;
        break;
    case page_information_segment:
        start_page(data);
        break;
    case end_of_page_segment:
        // An end that comes before the page's information is ignored, so the page can still
        // follow.
        ended = started;
        break;
    case end_of_stripe_segment:
        // A stripe ends with the number of its last row, counted from 0: 1099 means 1100 rows. The
        // sum is made in 64 bits so that the largest number doesn't wrap to 0.
        grow(int64_t{data.number(4)} + 1);
        break;
    case table_segment:
        result.table = jbig2_huffman_table::parse(data);
        // The bytes are turned into bits, the unit of a cost that is counted in pixels.
        dictionary_cost += static_cast<int64_t>(result.table->lines.capacity() * sizeof result.table->lines[0] * 8);
        break;
    default:
        if (is_region(type))
            read_region(type, data, referred, most_rows, result);
        break;
    }
    return result;
}

void jbig2_decoder::start_page(jbig2_reader in) {
    // A second page is refused, so its information can't wipe out the first.
    if (started)
        throw jbig2_trouble{"Bad page information segment"};
    const uint32_t width = in.number(4), height = in.number(4);
    in.take(8); // resolution
    black = in.number(1) & 4;
    const uint32_t stripes = in.number(2);
    // A page of unknown height starts with no rows, and grow() adds them as regions and ends of
    // stripes arrive. That needs the flag for stripes.
    grows = height == 0xffffffff;
    if (grows && !(stripes & 0x8000))
        throw jbig2_trouble{"Bad page information segment"};
    bitmap = jbig2_bitmap(width, grows ? 0 : height, black);
    started = true;
}

// Does nothing on a page of known height, and never takes rows away.
void jbig2_decoder::grow(int64_t rows) {
    if (grows && rows > bitmap.height)
        bitmap.resize(bitmap.width, rows, black);
}

void jbig2_decoder::read_region(int type, jbig2_reader in, const jbig2_referred& referred, uint32_t most_rows,
                                segment& result) {
    constexpr size_t header_size = 17;
    if (in.data.size() < header_size)
        throw jbig2_trouble{"EOF in middle of region header"};
    // If the header says 2000 rows but the end of the data says 1500, the region gets 1500.
    const uint32_t width = in.number(4), height = std::min(in.number(4), most_rows);
    const int32_t x = static_cast<int32_t>(in.number(4)), y = static_cast<int32_t>(in.number(4));
    const uint32_t op = in.number(1);
    if (width > INT32_MAX || height > INT32_MAX)
        throw jbig2_trouble{"Bad region segment"};
    if (!started)
        throw jbig2_trouble{message_without_page(type)};
    // White regions of any size need almost no data, but time. Few pages have more than a handful as large as they are.
    // A large scan may be refined once and have further regions.
    constexpr int64_t most_pages = 6, most_more = int64_t{1} << 28;
    constexpr int64_t pixels_for_each_symbol = 4; // A text goes through all that it may use.
    for (const jbig2_symbol_dictionary* dictionary : referred.dictionaries) {
        const int64_t pixels = pixels_for_each_symbol * std::ssize(dictionary->symbols);
        in.let_others_in(pixels);
        region_pixels += pixels;
    }
    // This compares what came before with the limit; the region itself is added further down. A
    // page of 2480 by 3508 pixels allows 6 * 8699840 + 268435456 = 320634496.
    if (region_pixels > most_pages * bitmap.width * bitmap.height + most_more)
        throw jbig2_trouble{"Regions are too large"};
    const bool is_immediate = type & 2;
    const auto how = static_cast<jbig2_operator>(op);
    const bool covers_page = x == 0 && y == 0 && width == static_cast<uint32_t>(bitmap.width) &&
                             height == static_cast<uint32_t>(bitmap.height);
    // Most scans are one region. On a page that is still white, it is decoded in its place: both can be large.
    const bool takes_page =
        is_immediate && (type & ~3) != first_refinement_region && blank && !black && covers_page &&
        (how == jbig2_operator::or_ || how == jbig2_operator::xor_ || how == jbig2_operator::replace);
    // On white, or, xor and replace all give the region itself, whereas and would give white and
    // xnor the inverse. While the region has the page's memory, bitmap is empty, so show() must
    // move it back even after damage. A refinement can't do this, as it may need the page as its
    // reference.
    jbig2_bitmap region = takes_page ? std::move(bitmap) : jbig2_bitmap(width, height);
    constexpr int64_t refinement_cost = 4; // A refined pixel takes so many times as long as another.
    region_pixels += int64_t{width} * height * ((type & ~3) == first_refinement_region ? refinement_cost : 1);
    const auto show = [&] {
        if (takes_page) {
            bitmap = std::move(region);
        } else {
            // The page has to grow first, because compose() cuts off what lies below its last row.
            grow(int64_t{y} + region.height);
            if (op > static_cast<uint32_t>(jbig2_operator::replace)) // These, and regions in colour, draw nothing.
                return;
            bitmap.compose(region, x, y, how);
        }
        blank = false;
    };
    try {
        decode_region(type, in, referred, {x, y}, region);
    } catch (const jbig2_trouble&) {
        // What came before the damage is shown. A refinement would wipe out what it has not reached.
        if (is_immediate && (type & ~3) != first_refinement_region)
            show();
        // Thrown on so that read_segment() notes the damage and stores no result.
        throw;
    }
    // Other regions don't touch the page: they stay with their segment until a refinement refers
    // to them.
    if (is_immediate)
        show();
    else
        result.region = std::make_unique<jbig2_bitmap>(std::move(region));
}

void jbig2_decoder::decode_region(int type, jbig2_reader in, const jbig2_referred& referred, jbig2_pixel corner,
                                  jbig2_bitmap& region) {
    switch (type & ~3) {
    case first_text_region:
        return jbig2_read_text_region(in, referred, region);
    case first_halftone_region:
        // The planes of the grid are known only afterwards, so they weigh on the regions that
        // follow.
        region_pixels += jbig2_read_halftone_region(in, referred, region);
        return;
    case first_generic_region:
        return jbig2_read_generic_region(in, region);
    default:
        // Without a region to refer to, the refinement starts from what the page shows at the same
        // place. part() copies that piece and fills in white where it reaches beyond the page.
        if (referred.region)
            jbig2_read_refinement_region(in, *referred.region, region);
        else
            jbig2_read_refinement_region(in, bitmap.part(corner.x, corner.y, region.width, region.height), region);
    }
}

} // namespace rip
