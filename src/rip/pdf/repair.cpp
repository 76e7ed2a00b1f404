// Files whose cross-references can't be trusted: the table is built from the objects themselves.
//
// A first pass over the file notes every "n g obj" and every trailer. Then the object streams among them are opened and
// what they hold is added. Of several objects with one number the last in the file counts, as after an update.
#include "rip/kernel/file.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/document.h"
#include "rip/pdf/plaintext.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <unordered_map>
#include <unordered_set>

namespace rip {
namespace {

constexpr int32_t highest_number = (1 << 23) - 1;

class repairer {
public:
    repairer(rip_context* ctx, ps_file* file, pdf_xref_result& result)
        : ctx(ctx), file(file), result(result), length(file_length(ctx, file)) {}

    rip_status run(ps_value password, ps_value certificate) {
        if (rip_status status = scan(); failed(status))
            return status;
        if (rip_status status = choose_trailer(); failed(status))
            return status;
        if (rip_status status = complete_trailer(); failed(status))
            return status;

        // The objects are read as those of a document.
        ps_object* object = pdf_document_new(ctx);
        if (!object)
            return rip_status::VMerror;
        const ps_holder held(ctx, object);
        auto* doc = static_cast<pdf_document*>(object);
        doc->file = ps_ref(ps_value(file));
        doc->flags = pdf_repaired;
        doc->xref = result.table;
        const ps_holder encrypt(ctx, pdf_encryption_of(ctx, doc, trailer.get().as<ps_dict>()));
        const ps_holder id(ctx, pdf_dict_get_resolved(ctx, doc, trailer.get().as<ps_dict>(), "ID"_n));
        if (rip_status status = pdf_security_setup(ctx, doc->security, encrypt.get(), id.get(), password, certificate);
            failed(status))
            return status;
        add_compressed(doc);
        restore_pages(doc);
        place_strays(doc);
        check_root(doc);
        result.table = std::move(doc->xref);
        result.trailer = std::exchange(trailer, {});
        return rip_status::ok;
    }

private:
    // ----- the first pass

    rip_status scan() {
        if (rip_status status = ps_file_seek(ctx, file, 0); failed(status))
            return status;
        std::string line;
        for (int c; (c = ps_file_getc(ctx, file)) >= 0;) {
            if (c == '\r' || c == '\n') {
                end_line(line);
                continue;
            }
            line += static_cast<char>(c);
            if (c == 'j' && line.ends_with("obj")) {
                if (line.ends_with("endobj")) {
                    between_objects = true;
                    ++ends_since;
                    continue;
                }
                const int64_t next = found_object(line, ps_file_tell(file));
                if (rip_status status = ps_file_seek(ctx, file, next); failed(status))
                    return status;
            } else if (c == 'f' && line == "xref") {
                between_objects = true;
            } else if (c == 'r' && line.ends_with("trailer")) {
                const int64_t after = ps_file_tell(file);
                found_trailer({ctx, read([this] { return pdf_scan_dict_until(ctx, file, "startxref"); })});
                if (rip_status status = ps_file_seek(ctx, file, after); failed(status))
                    return status;
                between_objects = false;
                line.clear();
            } else if ((c == '<' && between_objects && line.ends_with("<<")) || (c == 'D' && line.ends_with("/ID"))) {
                const int64_t after = ps_file_tell(file);
                if (work < most_work())
                    c == '<' ? found_stray_dictionary(after - 2) : found_id();
                work += std::max<int64_t>(ps_file_tell(file) - after, 0);
                if (rip_status status = ps_file_seek(ctx, file, after); failed(status))
                    return status;
            } else if (line.size() == 1024)
                line.erase(0, 512);
        }
        return rip_status::ok;
    }

    // An object's header may be spread over several lines.
    static void end_line(std::string& line) {
        constexpr size_t longest_header = 64;
        if (line.size() > longest_header) // Files may have millions of lines with numbers alone.
            line.erase(0, line.size() - longest_header);
        const size_t numbers = line.find_last_not_of("0123456789 \t") + 1;
        if (numbers == line.size() || (numbers && !std::string_view(line).substr(0, numbers).ends_with("endobj"))) {
            line.clear();
            return;
        }
        line.erase(0, numbers);
        line += ' ';
    }

    // What the scanner makes of the text, without what it leaves on the stack.
    template<class Scan> ps_value read(const Scan& scanned) {
        const int operands = ps_operand_count(ctx);
        const ps_value value = scanned();
        ps_pop(ctx, std::max(ps_operand_count(ctx) - operands, 0));
        return value;
    }

    // Comments and strings may speak of objects. But a comment may also have lost its line end.
    static bool may_begin_after(std::string_view before) {
        const size_t length = before.size();
        while (before.ends_with(' ') || before.ends_with('\t'))
            before.remove_suffix(1);
        if (before.ends_with('(') || before.ends_with('%'))
            return false;
        return before.size() == length || !before.starts_with('%') || before.starts_with("%PDF-") ||
               before.ends_with("%%EOF") || before.ends_with("endobj");
    }

    // Returns where the search goes on. That is behind a stream's data: it may be a whole file with objects of its own.
    int64_t found_object(const std::string& line, int64_t after) {
        // Backwards from `obj`: the generation, then the number.
        size_t at = line.size() - 3;
        int64_t values[2];
        for (int64_t& value : values) {
            const size_t blank = at;
            while (at && (line[at - 1] == ' ' || line[at - 1] == '\t'))
                --at;
            if (at == blank && &value != values)
                return after;
            const size_t end = at;
            while (at && line[at - 1] >= '0' && line[at - 1] <= '9')
                --at;
            if (at == end || end - at > 10 ||
                (at && std::string_view("+-.").find(line[at - 1]) != std::string_view::npos))
                return after;
            value = std::stoll(line.substr(at, end - at));
        }
        const auto [generation, number] = values;
        if (number == 0 || number > highest_number || generation > 65535 ||
            !may_begin_after(std::string_view(line).substr(0, at)))
            return after;
        const int64_t offset = after - static_cast<int64_t>(line.size() - at);
        int64_t next = after;

        // Its type tells whether it matters here.
        if (work < most_work()) {
            const ps_value object = read([this] { return pdf_scan_object(ctx, file, nullptr, -1, 0, true); });
            work += ps_file_tell(file) - after;
            const ps_holder held(ctx, object);
            if (object.is_error() || object == rip_status::ok)
                return after;
            if (pdf_is_stream(object)) {
                const auto* stream = object.as<pdf_stream>();
                if (stream->length > 0 && stream->length < length - stream->offset &&
                    pdf_stream_ends_after(ctx, file, stream->offset, stream->length))
                    next = stream->offset + stream->length;
            }
            if (const ps_dict* dict = pdf_dict_of(object)) {
                const ps_value type = ps_dict_get(dict, "Type"_n);
                if (type == "ObjStm"_n && pdf_is_stream(object))
                    streams.push_back(static_cast<int32_t>(number));
                else if (pdf_is_stream(object) && (type == "XRef"_n || is_trailer(dict)))
                    found_trailer(ps_share(ctx, ps_value(dict)));
                else if (type == "Catalog"_n)
                    catalog = {offset, static_cast<int32_t>(number), static_cast<int32_t>(generation)};
                else if (type == "Page"_n)
                    pages.push_back(static_cast<int32_t>(number));
                else if (type == "Pages"_n && ps_dict_get(dict, "Parent"_n) == ps_no_value)
                    page_tree = {offset, static_cast<int32_t>(number), static_cast<int32_t>(generation)};
                else if (pdf_is_encryption(dict))
                    encryption = {ctx, pdf_ref_new(ctx, ps_value::of_int(number), ps_value::of_int(generation))};
            }
        }
        between_objects = false;
        ascents += number > last_number ? 1 : -1;
        last_number = static_cast<int32_t>(number);
        ends_since = 0;
        const auto index = static_cast<size_t>(number);
        if (index >= result.table.size())
            result.table.resize(index + 1);
        xref_entry& entry = result.table[index];
        if (generation == entry.generation)
            replaced.emplace_back(static_cast<int32_t>(number), entry);
        if (generation >= entry.generation)
            entry = {offset, static_cast<int32_t>(generation), xref_type::offset};
        return next;
    }

    // Broken objects may make the scanner read far ahead each time.
    int64_t most_work() const { return length * 16 + (1 << 20); }

    static bool is_trailer(const ps_dict* dict) {
        return pdf_is_ref(ps_dict_get(dict, "Root"_n)) && ps_dict_get(dict, "Size"_n).is_number();
    }

    // A dictionary outside the objects is one whose word `trailer` or whose object's header is damaged.
    void found_stray_dictionary(int64_t start) {
        between_objects = false;
        const ps_holder found(ctx, read_dictionary(start));
        const ps_dict* dict = pdf_dict_of(found.get());
        if (!dict)
            return;
        if (is_trailer(dict))
            found_trailer(ps_share(ctx, ps_value(dict)));
        else if (pdf_is_encryption(dict))
            encryption = ps_share(ctx, ps_value(dict));
        else {
            const ps_value kind = kind_of_node(found.get());
            if (kind == "Catalog"_n)
                catalog = {start};
            else
                strays.push_back({start, last_number, ends_since, kind != ps_no_value});
        }
    }

    // Reads a dictionary, or the stream that it belongs to. A trailer may lack its end.
    ps_value read_dictionary(int64_t start) {
        ps_value found = rip_status::ioerror;
        if (!failed(ps_file_seek(ctx, file, start)))
            found = read([this] { return pdf_scan_object(ctx, file, nullptr, -1, 0, false); });
        if (!pdf_dict_of(found) && !failed(ps_file_seek(ctx, file, start)))
            ps_replace(ctx, found, read([this] { return pdf_scan_dict_until(ctx, file, "startxref"); }));
        return found;
    }

    // The file's identifier is part of its keys. All trailers of a file have the same.
    void found_id() {
        skip_blanks(ctx, file);
        if (file_id || peek(ctx, file) != '[')
            return;
        ps_holder id(ctx, read([this] { return pdf_scan_object(ctx, file, nullptr, -1, 0, false); }));
        if (ps_is_array(id) && id.get().as<ps_array>()->length == 2 && ps_is_string(id.get().as<ps_array>()->items[0]))
            file_id = std::move(id);
    }

    // The last one with a Root counts.
    void found_trailer(ps_holder dict) {
        if (ps_is_dict(dict) &&
            (!ps_is_dict(trailer) || ps_dict_get(dict.get().as<ps_dict>(), "Root"_n) != ps_no_value))
            trailer = std::move(dict);
    }

    rip_status choose_trailer() {
        if (ps_is_dict(trailer))
            return rip_status::ok;
        if (catalog.offset < 0 && page_tree.number < 0 && pages.empty() && streams.empty())
            return rip_status::ioerror;
        trailer = {ctx, ps_dict_new(ctx, 4, ctx->vm_mode)};
        if (!trailer)
            return rip_status::VMerror;
        return catalog.number < 0 ? rip_status::ok : set_root();
    }

    // Without its encryption an encrypted file would be read as garbage. But a file that was decrypted may still have
    // the dictionary: a whole trailer then doesn't refer to it.
    rip_status complete_trailer() {
        auto* dict = trailer.get().as<ps_dict>();
        const bool whole = is_trailer(dict);
        const ps_value encrypt = ps_dict_get(dict, "Encrypt"_n);
        if (is_lost(result.table, number_of(encrypt)) || (encrypt == ps_no_value && !whole))
            RETURN_IF_FAILED(give(dict, "Encrypt"_n, encryption));
        if (ps_dict_get(dict, "ID"_n) == ps_no_value && !whole)
            RETURN_IF_FAILED(give(dict, "ID"_n, file_id));
        return rip_status::ok;
    }

    // Tells whether the file could have an object of this number, but lacks it.
    static bool is_lost(const std::vector<xref_entry>& table, int32_t number) {
        const auto index = static_cast<size_t>(number);
        return index <= highest_number && (index >= table.size() || table[index].offset < 0);
    }
    // A damaged reference may have any number: one that the file can't have is neither lost nor there.
    static bool is_there(const std::vector<xref_entry>& table, int32_t number) {
        const auto index = static_cast<size_t>(number);
        return index < table.size() && table[index].offset >= 0;
    }
    static int32_t number_of(ps_value reference) { return pdf_is_ref(reference) ? pdf_ref_number(reference) : -1; }

    rip_status give(ps_dict* dict, ps_value key, ps_holder& value) {
        return value ? ps_dict_give(ctx, dict, key, value.release()) : rip_status::ok;
    }

    rip_status set_root() {
        ps_object* root = pdf_ref_new(ctx, ps_value::of_int(catalog.number), ps_value::of_int(catalog.generation));
        return ps_dict_give(ctx, trailer.get().as<ps_dict>(), "Root"_n, root);
    }

    // ----- object streams

    void add_compressed(pdf_document* doc) {
        // Where each object's text lies: for compressed ones, its stream.
        std::vector<int64_t> places(doc->xref.size(), -1);
        for (size_t i = 0; i < places.size(); ++i)
            places[i] = doc->xref[i].offset;
        const std::vector<xref_entry> direct = doc->xref;
        std::vector<xref_entry> table = direct;
        std::sort(streams.begin(), streams.end());
        streams.erase(std::unique(streams.begin(), streams.end()), streams.end());
        for (int32_t stream : streams) {
            const int64_t place = direct[static_cast<size_t>(stream)].offset;
            const std::vector<int32_t>* numbers = nullptr;
            read([&] {
                numbers = pdf_object_stream_numbers(ctx, doc, stream);
                return ps_null;
            });
            if (!numbers)
                continue;
            // A few kilobytes can unpack to the numbers of millions of objects.
            if (work >= most_work())
                break;
            work += static_cast<int64_t>(numbers->size());
            for (size_t i = 0; i < numbers->size(); ++i) {
                const auto number = static_cast<size_t>((*numbers)[i]);
                if (number > highest_number)
                    continue;
                if (number >= table.size()) {
                    table.resize(number + 1);
                    places.resize(number + 1, -1);
                }
                if (places[number] == place) // The stream names it twice.
                    continue;
                const xref_entry entry{stream, static_cast<int32_t>(i), xref_type::compressed};
                if (places[number] >= place) {
                    replaced.emplace_back(static_cast<int32_t>(number), entry);
                    continue;
                }
                places[number] = place;
                table[number] = entry;
            }
        }
        doc->xref = std::move(table);
    }

    // ----- the page tree

    // A damaged header may give any object the number of a page. An update keeps what kind of object it replaces, so
    // the page comes back if the page tree still counts on it.
    void restore_pages(pdf_document* doc) {
        constexpr int most_rounds = 8; // A node may be missed only when its parent is back.
        bool restored = true;
        for (int round = 0; restored && round < most_rounds; ++round) {
            restored = false;
            for (auto& [number, entry] : replaced) {
                if (work >= most_work())
                    return;
                const ps_value kind = kind_of_node(ps_holder(ctx, read_object(doc, number)).get());
                xref_entry& current = doc->xref[static_cast<size_t>(number)];
                std::swap(current, entry);
                const ps_holder former(ctx, read_object(doc, number));
                const ps_value former_kind = kind_of_node(former.get());
                if (former_kind != ps_no_value && former_kind != kind &&
                    is_expected(doc, number, former.get().as<ps_dict>()))
                    restored = true;
                else
                    std::swap(current, entry);
            }
        }
    }

    ps_value read_object(pdf_document* doc, int32_t number) {
        const xref_entry entry = doc->xref[static_cast<size_t>(number)];
        const ps_value object = read([&] { return pdf_object_read(ctx, doc, number, entry.generation); });
        if (entry.type == xref_type::compressed)
            work += 64 + compressed_length(doc, entry);
        else
            work += 1024 + (entry.type == xref_type::offset ? ps_file_tell(file) - entry.offset : 0);
        return object;
    }
    // Returns how much text has just been read for a compressed object. A damaged one may take up all of its stream.
    static int64_t compressed_length(const pdf_document* doc, const xref_entry& entry) {
        const auto& streams = doc->streams.entries;
        const auto index = static_cast<size_t>(entry.generation);
        const bool is_read = !streams.empty() && streams.front().number == entry.offset;
        return is_read && index < streams.front().starts.size()
                   ? static_cast<int64_t>(streams.front().text_of(index).size())
                   : 0;
    }
    // Many nodes may refer to one object, whose length then counts each time.
    ps_value resolve(pdf_document* doc, ps_value value) {
        if (!pdf_is_ref(value))
            return ps_ref(value);
        return is_there(doc->xref, pdf_ref_number(value)) ? read_object(doc, pdf_ref_number(value)) : ps_null;
    }

    // Returns the type of a node of the page tree or of the catalog, and ps_no_value for any other object.
    static ps_value kind_of_node(ps_value object) {
        const ps_value type = ps_is_dict(object) ? ps_dict_get(object.as<ps_dict>(), "Type"_n) : ps_no_value;
        return type == "Page"_n || type == "Pages"_n || type == "Catalog"_n ? type : ps_no_value;
    }

    bool is_expected(pdf_document* doc, int32_t number, const ps_dict* node) {
        const auto leads_here = [number](ps_value value) {
            return pdf_is_ref(value) && pdf_ref_number(value) == number;
        };
        const auto* trailer_dict = trailer.get().as<ps_dict>();
        if (ps_dict_get(node, "Type"_n) == "Catalog"_n)
            return leads_here(ps_dict_get(trailer_dict, "Root"_n));
        const ps_holder parent(ctx, resolve(doc, ps_dict_get(node, "Parent"_n)));
        if (!ps_is_dict(parent.get())) {
            if (ps_dict_get(node, "Type"_n) == "Page"_n)
                return false;
            const ps_holder root(ctx, resolve(doc, ps_dict_get(trailer_dict, "Root"_n)));
            return ps_is_dict(root.get()) && leads_here(ps_dict_get(root.get().as<ps_dict>(), "Pages"_n));
        }
        const ps_holder kids(ctx, resolve(doc, ps_dict_get(parent.get().as<ps_dict>(), "Kids"_n)));
        if (!ps_is_array(kids.get()))
            return false;
        const auto* array = kids.get().as<ps_array>();
        return std::any_of(array->items, array->items + array->length, leads_here);
    }

    // ----- objects without a readable header

    struct stray {
        int64_t offset;       // of its dictionary; -1 when it has got its number
        int32_t before, rank; // It is the rank-th object behind the one of that number.
        bool is_node;         // It belongs to the page tree.
        int32_t parent = -1;
        std::vector<int32_t> kids = {};
    };

    // Nodes of the page tree get the numbers that their children or their parents know them by, all others those that
    // are missing at their place in the file.
    void place_strays(pdf_document* doc) {
        if (strays.empty())
            return;
        work = 0; // What many updates have cost so far must not hide these.
        for (stray& node : strays)
            if (node.is_node)
                read_links(doc, node);
        place_parents(doc);
        place_children(doc);
        for (stray& object : strays)
            place(doc, object, guess_number(object));
    }

    // Most files have their objects in the order of the numbers, and some in the reverse order.
    int32_t guess_number(const stray& object) const {
        return ascents < 0 ? object.before - object.rank : object.before + object.rank;
    }

    void read_links(pdf_document* doc, stray& node) {
        if (work >= most_work())
            return;
        const ps_holder dict(ctx, read_dictionary(node.offset));
        work += ps_file_tell(file) - node.offset;
        if (!ps_is_dict(dict.get()))
            return;
        node.parent = number_of(ps_dict_get(dict.get().as<ps_dict>(), "Parent"_n));
        node.kids = read_kids(doc, dict.get());
    }

    std::vector<int32_t> read_kids(pdf_document* doc, ps_value node) {
        std::vector<int32_t> numbers;
        if (!ps_is_dict(node))
            return numbers;
        const ps_holder kids(ctx, resolve(doc, ps_dict_get(node.as<ps_dict>(), "Kids"_n)));
        if (ps_is_array(kids.get()))
            for (const ps_value kid : *kids.get().as<ps_array>())
                if (pdf_is_ref(kid))
                    numbers.push_back(pdf_ref_number(kid));
        return numbers;
    }

    bool place(pdf_document* doc, stray& object, int32_t number) {
        if (object.offset < 0 || !is_lost(doc->xref, number))
            return false;
        const auto index = static_cast<size_t>(number);
        doc->xref.resize(std::max(doc->xref.size(), index + 1));
        doc->xref[index] = {std::exchange(object.offset, -1), 0, xref_type::offset};
        if (object.is_node)
            pages.push_back(number);
        return true;
    }

    // What its children call a node is certain. It then knows the number of its own parent.
    void place_parents(pdf_document* doc) {
        std::unordered_map<int32_t, stray*> parent_of;
        for (stray& node : strays)
            for (const int32_t kid : node.kids)
                parent_of.emplace(kid, &node);
        for (stray& node : strays) {
            stray* placed = &node;
            int32_t number = ask_kids(doc, node);
            while (placed && place(doc, *placed, number)) {
                const auto next = parent_of.find(number);
                number = placed->parent;
                placed = next == parent_of.end() ? nullptr : next->second;
            }
        }
    }

    int32_t ask_kids(pdf_document* doc, const stray& node) {
        for (const int32_t number : node.kids) {
            if (work >= most_work())
                break;
            if (!is_there(doc->xref, number))
                continue;
            const ps_holder kid(ctx, read_object(doc, number));
            if (ps_is_dict(kid.get()))
                return number_of(ps_dict_get(kid.get().as<ps_dict>(), "Parent"_n));
        }
        return -1;
    }

    // A parent whose header can be read tells which of its children are missing.
    void place_children(pdf_document* doc) {
        std::unordered_map<int32_t, std::vector<stray*>> families;
        std::vector<int32_t> parents;
        const int32_t root = find_root_number(doc);
        for (stray& node : strays) {
            if (!node.is_node || node.offset < 0 || (node.parent < 0 && place(doc, node, root)))
                continue;
            std::vector<stray*>& family = families[node.parent];
            if (family.empty())
                parents.push_back(node.parent);
            family.push_back(&node);
        }
        for (size_t i = 0; i < parents.size() && work < most_work(); ++i) {
            const int32_t parent = parents[i];
            if (!is_there(doc->xref, parent)) // It comes again if it gets its number.
                continue;
            std::vector<int32_t> missing = read_kids(doc, ps_holder(ctx, read_object(doc, parent)).get());
            std::erase_if(missing, [doc](int32_t kid) { return !is_lost(doc->xref, kid); });
            const std::unordered_set<int32_t> numbers(missing.begin(), missing.end());
            for (stray* child : families[parent])
                if (const int32_t number = guess_number(*child); numbers.contains(number))
                    place(doc, *child, number);
            auto next = missing.begin();
            for (stray* child : families[parent])
                while (child->offset >= 0 && next != missing.end())
                    place(doc, *child, *next++);
            for (const int32_t kid : missing)
                if (is_there(doc->xref, kid) && families.contains(kid))
                    parents.push_back(kid);
        }
    }

    int32_t find_root_number(pdf_document* doc) {
        ps_value root = resolve(doc, ps_dict_get(trailer.get().as<ps_dict>(), "Root"_n));
        if (!ps_is_dict(root) && catalog.offset >= 0)
            ps_replace(ctx, root, read_dictionary(catalog.offset));
        const ps_holder held(ctx, root);
        return ps_is_dict(root) ? number_of(ps_dict_get(root.as<ps_dict>(), "Pages"_n)) : -1;
    }

    bool root_leads_to_pages(pdf_document* doc) {
        const ps_holder root(ctx, resolve(doc, ps_dict_get(trailer.get().as<ps_dict>(), "Root"_n)));
        if (!ps_is_dict(root.get()))
            return false;
        return ps_is_dict(ps_holder(ctx, resolve(doc, ps_dict_get(root.get().as<ps_dict>(), "Pages"_n))).get());
    }

    // A trailer may be older than the catalog that the file has.
    void check_root(pdf_document* doc) {
        if (root_leads_to_pages(doc))
            return;
        if (catalog.offset >= 0) {
            // If its own number was damaged, another object may have that one. The catalog then gets a new number.
            if (catalog.number < 0 || doc->xref[static_cast<size_t>(catalog.number)].offset != catalog.offset) {
                catalog.number = static_cast<int32_t>(doc->xref.size());
                doc->xref.push_back({catalog.offset, catalog.generation, xref_type::offset});
            }
            if (failed(set_root()) || root_leads_to_pages(doc))
                return;
        } else if (find_compressed_catalog(doc) && (failed(set_root()) || root_leads_to_pages(doc))) {
            return;
        }
        static_cast<void>(make_catalog(doc));
    }

    // Where an object's text lies: the offset, the index in the object stream there, and the object's number.
    using text_place = std::array<int64_t, 3>;
    static text_place place_of(const pdf_document* doc, size_t number) {
        const xref_entry& entry = doc->xref[number];
        const bool is_compressed = entry.type == xref_type::compressed;
        const int64_t offset = is_compressed ? doc->xref[static_cast<size_t>(entry.offset)].offset : entry.offset;
        return {offset, is_compressed ? entry.generation : 0, static_cast<int64_t>(number)};
    }
    // The order is that of the file, so that each object stream is unpacked only once.
    static std::vector<text_place> list_compressed(const pdf_document* doc) {
        std::vector<text_place> places;
        for (size_t number = 0; number < doc->xref.size(); ++number)
            if (doc->xref[number].type == xref_type::compressed)
                places.push_back(place_of(doc, number));
        std::sort(places.begin(), places.end());
        return places;
    }

    // A file that was cut off may have lost no more than the trailer, which tells the catalog's number.
    bool find_compressed_catalog(pdf_document* doc) {
        work = 0;
        for (const text_place& place : list_compressed(doc)) {
            if (work >= most_work())
                break;
            const auto number = static_cast<int32_t>(place[2]);
            if (kind_of_node(ps_holder(ctx, read_object(doc, number)).get()) == "Catalog"_n)
                catalog.number = number;
        }
        return catalog.number >= 0;
    }

    // The page tree's root is all that is needed to see the pages. Optional content needs the rest of the catalog.
    rip_status make_catalog(pdf_document* doc) {
        ps_dict* made = ps_dict_new(ctx, 2, ctx->vm_mode);
        if (!made)
            return rip_status::VMerror;
        const ps_holder held(ctx, made);
        const ps_holder old(ctx, resolve(doc, ps_dict_get(trailer.get().as<ps_dict>(), "Root"_n)));
        if (ps_is_dict(old.get()))
            RETURN_IF_FAILED(ps_dict_copy_into(ctx, old.get().as<ps_dict>(), made));
        const ps_value root = page_tree.number < 0 ? make_page_tree(doc)
                                                   : pdf_ref_new(ctx, ps_value::of_int(page_tree.number),
                                                                 ps_value::of_int(page_tree.generation));
        if (!root || root.is_error())
            return !root ? rip_status::VMerror : root.status();
        RETURN_IF_FAILED(ps_dict_give(ctx, made, "Pages"_n, root));
        RETURN_IF_FAILED(ps_dict_give(ctx, made, "Type"_n, "Catalog"_n));
        return ps_dict_give(ctx, trailer.get().as<ps_dict>(), "Root"_n, ps_ref(held.get()));
    }

    // Many writers add the tree last, so that it is missing from a file that was cut off. The pages then come in the
    // order in which they lie in the file.
    ps_value make_page_tree(pdf_document* doc) {
        std::vector<text_place> places = list_compressed(doc);
        for (const int32_t number : pages)
            if (doc->xref[static_cast<size_t>(number)].type == xref_type::offset)
                places.push_back(place_of(doc, static_cast<size_t>(number)));
        std::sort(places.begin(), places.end());
        places.erase(std::unique(places.begin(), places.end()), places.end());
        work = 0;
        std::erase_if(places, [this, doc](const auto& place) {
            if (work >= most_work())
                return true;
            const ps_holder object(ctx, read_object(doc, static_cast<int32_t>(place[2])));
            return !(kind_of_node(object.get()) == "Page"_n);
        });

        ps_array* kids = places.empty() ? nullptr : ps_array_new(ctx, places.size(), ctx->vm_mode);
        if (!kids)
            return places.empty() ? rip_status::undefined : rip_status::VMerror;
        const ps_holder held_kids(ctx, kids);
        for (size_t i = 0; i < places.size(); ++i) {
            const auto number = static_cast<int32_t>(places[i][2]);
            const xref_entry& entry = doc->xref[static_cast<size_t>(number)];
            const int32_t generation = entry.type == xref_type::compressed ? 0 : entry.generation;
            ps_object* kid = pdf_ref_new(ctx, ps_value::of_int(number), ps_value::of_int(generation));
            if (!kid)
                return rip_status::VMerror;
            kids->items[i] = kid;
        }
        ps_dict* tree = ps_dict_new(ctx, 3, ctx->vm_mode);
        if (!tree)
            return rip_status::VMerror;
        ps_holder held(ctx, tree);
        RETURN_IF_FAILED(ps_dict_give(ctx, tree, "Type"_n, "Pages"_n));
        RETURN_IF_FAILED(ps_dict_give(ctx, tree, "Count"_n, ps_value::of_int(static_cast<int64_t>(places.size()))));
        RETURN_IF_FAILED(ps_dict_give(ctx, tree, "Kids"_n, ps_ref(held_kids.get())));
        return held.release();
    }

    rip_context* ctx;
    ps_file* file;
    pdf_xref_result& result;
    int64_t length;
    int64_t work = 0; // This many bytes were read to classify objects.
    bool between_objects = true;
    ps_holder trailer;
    ps_holder encryption; // The dictionary or a reference to it, as found among the objects.
    ps_holder file_id;
    std::vector<int32_t> streams;
    std::vector<int32_t> pages; // Some may have been replaced by other objects, or be other nodes of the page tree.
    // These objects have the number and the generation of a later one.
    std::vector<std::pair<int32_t, xref_entry>> replaced;
    // Without a readable header the number is -1, and the offset is that of the dictionary.
    struct found_place {
        int64_t offset = -1;
        int32_t number = -1, generation = 0;
    };
    found_place catalog, page_tree;
    int32_t last_number = 0, ends_since = 1; // This many objects have ended since the header of that one.
    int64_t ascents = 0;                     // This is negative where the numbers mostly fall.
    std::vector<stray> strays;
};

} // namespace

rip_status pdf_xref_rebuild(rip_context* ctx, ps_file* file, pdf_xref_result& result, ps_value password,
                            ps_value certificate) {
    result.table.clear();
    result.repaired = true;
    const rip_status status = repairer(ctx, file, result).run(password, certificate);
    if (failed(status))
        result.table.clear();
    return status;
}

} // namespace rip
