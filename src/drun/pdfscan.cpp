/*
 * Finds the fonts or the inks that a document's pages can reach, with the pages for each.
 * CResourceScan reads page after page through a queue and builds a graph of the objects met, in
 * which a shared object is read once. When the queue is empty, addPage walks the graph from the
 * page's node and enters the page into the lists found there. CFontReader describes a single font
 * dictionary. The two functions at the end each run a scan of their own and bring its result into
 * order.
 */
#include "drun/pdfscan.h"

#include "controller/edlerror.h"
#include "controller/messages/progressmonitor.h"
#include "rip/fonts/description.h"
#include "rip/kernel/numbers.h"
#include "rip/pdf/document.h"

#include <deque>
#include <optional>
#include <set>

using namespace DIZ;
using namespace rip;

namespace DrunVexa {

namespace {

// ----- what a font says of itself

class CFontReader {
public:
    explicit CFontReader(const CPdfObjectAccessor& accessor) : m_accessor(accessor) {}

    // Returns no value for what is no font, and for a composite font without a descendant.
    std::optional<CPdfFontInfo> read(const ps_dict* font) const {
        CPdfFontInfo info;
        info.type = getName(font, "Subtype"_n);
        info.name = getName(font, "BaseFont"_n);
        const bool composite = info.type == "Type0";
        CDrunPtr descendant;
        if (composite) {
            const CDrunPtr list = m_accessor.getEntry(font, "DescendantFonts"_n);
            // Exactly one descendant is accepted; an array of any other length makes the whole
            // font unreadable.
            if (list.items().size() != 1)
                return std::nullopt;
            // The numbers must be taken from the reference itself, as the resolved dictionary no
            // longer has them. A descendant written directly into the array leaves them at their
            // defaults.
            if (const ps_value reference = list.items().front(); pdf_is_ref(reference)) {
                info.descendantObjectNumber = reference.as<pdf_reference>()->number;
                info.descendantGeneration = reference.as<pdf_reference>()->generation;
            }
            descendant = m_accessor.resolve(list.items().front());
            // A composite font is reported with the type and name of its descendant, such as
            // CIDFontType2. Its own BaseFont serves only when the descendant has no name.
            info.type = getName(descendant.dictionary(), "Subtype"_n);
            info.name = getName(descendant.dictionary(), "BaseFont"_n, info.name);
        } else if (info.type == "Type3") {
            // The glyphs of a Type 3 font are procedures in the file itself, so it counts as
            // embedded without any font file.
            info.name = getName(font, "Name"_n, info.name);
            info.embedded = true;
        }
        if (info.type.empty())
            return std::nullopt;

        // In a composite font the descriptor belongs to the descendant, not to the outer
        // dictionary.
        const CDrunPtr descriptor = m_accessor.getEntry(composite ? descendant.dictionary() : font, "FontDescriptor"_n);
        info.fontName = getName(descriptor.dictionary(), "FontName"_n);
        for (const ps_value key : {"FontFile"_n, "FontFile2"_n, "FontFile3"_n})
            info.embedded |= bool(m_accessor.getEntry(descriptor.dictionary(), key));
        // Either name may carry the tag, as in "ABCDEF+Courier".
        info.subset = font_name_has_subset_tag(info.fontName) || font_name_has_subset_tag(info.name);
        // A composite font names a predefined CMap, such as Identity-H, or has a stream of its
        // own. The stream isn't a name, so it gives "Custom".
        info.encoding =
            composite ? getName(font, "Encoding"_n, "Custom") : describeEncoding(font, descriptor, info.name);
        return info;
    }

private:
    // An entry of the wrong type is treated like a missing one.
    CEDLString getName(const ps_dict* dictionary, ps_value key, const CEDLString& otherwise = {}) const {
        const CDrunPtr name = m_accessor.getEntry(dictionary, key);
        return name.get().is_name() ? m_accessor.getText(name.get()) : otherwise;
    }

    // The flags decide what applies when no encoding is named: 6 contains the bit 4 and gives
    // "Built-in", 32 doesn't and gives "StandardEncoding". The two symbol fonts start with the bit
    // set, as they often have no descriptor. A named encoding is returned as it is; a dictionary
    // is "Custom" if it has differences, and otherwise goes by its base encoding.
    CEDLString describeEncoding(const ps_dict* font, const CDrunPtr& descriptor, const CEDLString& name) const {
        constexpr int64_t symbolicFlag = 4;
        int64_t flags = name == "Symbol" || name == "ZapfDingbats" ? symbolicFlag : 0;
        ps_get_integer(m_accessor.getEntry(descriptor.dictionary(), "Flags"_n).get(), &flags);
        const CEDLString implicit = flags & symbolicFlag ? "Built-in" : "StandardEncoding";
        const CDrunPtr encoding = m_accessor.getEntry(font, "Encoding"_n);
        if (!encoding.dictionary())
            return getName(font, "Encoding"_n, implicit);
        if (!m_accessor.getEntry(encoding.dictionary(), "Differences"_n).items().empty())
            return "Custom";
        return getName(encoding.dictionary(), "BaseEncoding"_n, implicit);
    }

    const CPdfObjectAccessor& m_accessor;
};

// ----- the walk

// Pages share resources, and resources lead to each other in circles. So each object is read once for the document, and
// becomes a node with what was found in it and the nodes that it leads to; a page has what can be reached from its own.
class CResourceScan {
public:
    CResourceScan(CPdfObjectAccessor& accessor, IProgressMonitor* monitor, bool wantsFonts)
        : m_accessor(accessor), m_monitor(monitor), m_wantsFonts(wantsFonts) {}

    // The range excludes its end, so an end of 0 scans nothing.
    void scanPages(uint32_t first, uint32_t end) {
        IProgressTick* progress = m_monitor ? m_monitor->getProgressTick().get() : nullptr;
        if (progress && first < end)
            progress->setPageCount(end - first);
        for (uint32_t page = first; page < end; ++page) {
            checkAbort();
            if (progress)
                progress->tick();
            // This node can live on the stack: tasks point to it, but the queue is drained before
            // it goes, and no node in the map leads back to it.
            CNode node;
            queuePage(page, node);
            while (!m_tasks.empty()) {
                const CTask task = std::move(m_tasks.front());
                m_tasks.pop_front();
                checkAbort();
                read(task);
            }
            // Only now is the graph below this page complete. What earlier pages have read adds no
            // tasks, just a link to its node.
            addPage(node, page);
        }
    }

    // Nodes keep pointers to the page lists inside these elements. A deque leaves them in place
    // when it grows at the end; a vector would move them.
    std::deque<CScannedFont> fonts;
    // The nodes point into this map too, and its order makes the inks come out sorted by name.
    std::map<CEDLString, std::vector<uint32_t>> inks;

private:
    // What an object stands for where it was met.
    enum class Role { resources, drawing, font, graphicsState, colourSpace, shading, annotation, appearances };

    struct CNode {
        std::vector<std::vector<uint32_t>*> pageLists; // of its fonts and inks
        std::vector<CNode*> next;
        // The start value of -1 equals no page, and the wider type holds any page number beside
        // it.
        int64_t lastPage = -1; // that it was reached from
    };
    struct CTask {
        // It is kept unresolved, because readFont needs the reference for the object's number.
        CDrunPtr value;
        Role role;
        bool isList; // the value is a dictionary or array of objects in that role
        CNode* node;
    };

    void checkAbort() const {
        if (m_monitor && m_monitor->getAbort() && m_monitor->getAbort()->isAborted())
            throwError(errAborted);
    }

    // A page that can't be found goes on with an empty dictionary, so that the scan reaches the
    // pages after it. Other errors end the scan.
    void queuePage(uint32_t page, CNode& node) {
        CDrunPtr dictionary;
        try {
            dictionary = m_accessor.getObject(m_accessor.getPageReference(page));
        } catch (const IEDLError& error) {
            if (error.getErrorCode() != errPageNotFound)
                throw;
        }
        queueEntry(dictionary.dictionary(), "Annots"_n, Role::annotation, node, true);
        queue(m_accessor.findPageResources(dictionary).get(), Role::resources, node);
    }

    void queue(ps_value value, Role role, CNode& from, bool isList = false) {
        if (!value.is_object())
            return;
        // An object written directly into another gets no node: what is found in it counts for the
        // node that holds it.
        CNode* node = &from;
        // Pages may inherit resources that are no object of their own: those are known by the dictionary itself.
        if (pdf_is_ref(value) || role == Role::resources) {
            // References get odd numbers, 25 for object 12, which keeps them apart from the bits
            // of a dictionary value as long as those are even.
            const uint64_t identity = pdf_is_ref(value) ? 2 * uint64_t(pdf_ref_number(value)) + 1 : value.bits;
            // The role is part of the key, since the same object is read differently in another
            // role. A map never moves its elements, so the pointers in links and tasks stay valid.
            const auto [known, isNew] = m_nodes.try_emplace({identity, role, isList});
            node = &known->second;
            // The link is needed even if the object is known already. Without it, a font that an
            // earlier page has used would miss this page.
            from.next.push_back(node);
            if (!isNew)
                return;
            if (!pdf_is_ref(value))
                m_knownByAddress.push_back(m_accessor.hold(value));
        }
        m_tasks.push_back({m_accessor.hold(value), role, isList, node});
    }
    void queueEntry(const ps_dict* dictionary, ps_value key, Role role, CNode& from, bool isList = false) {
        if (dictionary)
            queue(ps_dict_get(dictionary, key), role, from, isList);
    }
    // The list may be an array or a dictionary. Of a dictionary only the values matter, and slots
    // of its table that aren't in use are skipped.
    void queueAll(const CDrunPtr& list, Role role, CNode& from) {
        for (const ps_value item : list.items())
            queue(item, role, from);
        if (!ps_is_dict(list.get()))
            return;
        for (const dict_entry& entry : *list.dictionary())
            if (entry.used())
                queue(entry.value, role, from);
    }

    void read(const CTask& task) {
        const CDrunPtr object = m_accessor.resolve(task.value.get());
        const ps_dict* dictionary = object.dictionary();
        CNode& node = *task.node;
        if (task.isList)
            return queueAll(object, task.role, node);
        switch (task.role) {
        case Role::resources:
            return readResources(dictionary, node);
        case Role::drawing:
            return readDrawing(dictionary, node);
        case Role::font:
            // A Type 3 font has resources for its glyph procedures, and these can lead to further
            // fonts and to inks.
            queueEntry(dictionary, "Resources"_n, Role::resources, node);
            return readFont(task.value, dictionary, node);
        case Role::graphicsState:
            // The group of a soft mask is a form, which is drawn like any other.
            queueEntry(m_accessor.getEntry(dictionary, "SMask"_n).dictionary(), "G"_n, Role::drawing, node);
            // The array holds a font and its size, so only the first item is followed.
            if (const CDrunPtr font = m_accessor.getEntry(dictionary, "Font"_n); font.items().size() == 2)
                queue(font.items().front(), Role::font, node);
            return;
        case Role::colourSpace:
            return readColourSpace(object.items(), node);
        case Role::shading:
            return queueEntry(dictionary, "ColorSpace"_n, Role::colourSpace, node);
        case Role::annotation:
            return queueEntry(dictionary, "AP"_n, Role::appearances, node, true);
        case Role::appearances: // a stream, or one for each state
            return pdf_is_stream(object.get()) ? readDrawing(dictionary, node) : queueAll(object, Role::drawing, node);
        }
    }

    void readResources(const ps_dict* resources, CNode& node) {
        queueEntry(resources, "Font"_n, Role::font, node, true);
        queueEntry(resources, "XObject"_n, Role::drawing, node, true);
        queueEntry(resources, "Pattern"_n, Role::drawing, node, true);
        queueEntry(resources, "ExtGState"_n, Role::graphicsState, node, true);
        // Colour spaces and shadings can't lead to a font. Fonts, in contrast, are followed in a
        // scan for inks as well, for the sake of Type 3 glyphs.
        if (m_wantsFonts)
            return;
        queueEntry(resources, "Shading"_n, Role::shading, node, true);
        queueEntry(resources, "ColorSpace"_n, Role::colourSpace, node, true);
    }

    // A form, an image or a pattern.
    void readDrawing(const ps_dict* drawing, CNode& node) {
        queueEntry(drawing, "Resources"_n, Role::resources, node);
        if (m_wantsFonts)
            return;
        queueEntry(drawing, "ColorSpace"_n, Role::colourSpace, node);
        queueEntry(drawing, "Shading"_n, Role::shading, node);
    }

    void readFont(const CDrunPtr& value, const ps_dict* dictionary, CNode& node) {
        std::optional<CPdfFontInfo> info = m_wantsFonts ? CFontReader(m_accessor).read(dictionary) : std::nullopt;
        if (!info)
            return;
        if (pdf_is_ref(value.get())) {
            info->objectNumber = value.get().as<pdf_reference>()->number;
            info->generation = value.get().as<pdf_reference>()->generation;
        }
        // The element must be in the deque before its page list is taken, as the pointer has to
        // refer to the stored copy.
        fonts.push_back({std::move(*info), value});
        node.pageLists.push_back(&fonts.back().info.pages);
    }

    void readColourSpace(std::span<const ps_value> space, CNode& node) {
        // A device space given by its name alone has no items and ends here.
        if (space.size() < 2)
            return;
        const ps_value family = m_accessor.resolve(space[0]).get();
        // Both families have their base space as the second item, so an Indexed space over a
        // Separation leads to the ink of that Separation.
        if (family == "Indexed"_n || family == "Pattern"_n) {
            queue(space[1], Role::colourSpace, node);
        } else if (family == "Separation"_n) {
            recordInk(space[1], node);
        } else if (family == "DeviceN"_n) {
            const CDrunPtr names = m_accessor.resolve(space[1]);
            for (const ps_value name : names.items())
                recordInk(name, node);
        }
    }

    void recordInk(ps_value value, CNode& node) {
        const ps_value name = m_accessor.resolve(value).get();
        // "All" stands for every colorant and "None" for no mark, so neither is an ink. The first
        // use of another name creates its page list.
        if (name.is_name() && name != "All"_n && name != "None"_n)
            node.pageLists.push_back(&inks[m_accessor.getText(name)]);
    }

    static void addPage(CNode& first, uint32_t page) {
        // A list of waiting nodes replaces recursion, so deeply nested resources can't exhaust the
        // call stack.
        for (std::vector<CNode*> waiting{&first}; !waiting.empty();) {
            CNode& node = *waiting.back();
            waiting.pop_back();
            // A node that already has this page is passed over, which ends the circles.
            if (std::exchange(node.lastPage, page) == page)
                continue;
            // An ink can be reached through several colour spaces. Pages come in rising order, so
            // comparing with the last entry is enough: a font on pages 0 and 3 gets first 0, then
            // 3, each once.
            for (std::vector<uint32_t>* pages : node.pageLists)
                if (pages->empty() || pages->back() != page)
                    pages->push_back(page);
            // Most of what resources list are images that lead nowhere. They needn't be looked at for the next page.
            std::erase_if(node.next, [](const CNode* next) { return next->next.empty() && next->pageLists.empty(); });
            // What was dropped above can't be missed later: the queue is empty, and a node is read
            // just once, so one without findings stays without them.
            waiting.insert(waiting.end(), node.next.begin(), node.next.end());
        }
    }

    CPdfObjectAccessor& m_accessor;
    IProgressMonitor* const m_monitor;
    const bool m_wantsFonts; // else inks
    std::map<std::tuple<uint64_t, Role, bool>, CNode> m_nodes;
    std::vector<CDrunPtr> m_knownByAddress; // held, so that no other object gets theirs
    std::deque<CTask> m_tasks;
};

} // namespace

std::vector<CScannedFont> scanFonts(CPdfObjectAccessor& accessor, uint32_t pageCount, IProgressMonitor* monitor) {
    CResourceScan scan(accessor, monitor, true);
    scan.scanPages(0, pageCount);
    std::vector<CScannedFont> fonts(std::move_iterator(scan.fonts.begin()), std::move_iterator(scan.fonts.end()));
    // The generation comes first: object 12 of generation 0 precedes object 3 of generation 1.
    // Fonts that are no objects of their own have equal keys and stay in the order in which they
    // were met.
    std::ranges::stable_sort(fonts, {}, [](const CScannedFont& font) {
        return std::pair(uint32_t(font.info.generation), uint32_t(font.info.objectNumber));
    });
    return fonts;
}

std::vector<CPdfScannedInk> scanInks(CPdfObjectAccessor& accessor, uint32_t firstPage, uint32_t endPage,
                                     IProgressMonitor* monitor) {
    CResourceScan scan(accessor, monitor, false);
    scan.scanPages(firstPage, endPage);
    std::vector<CPdfScannedInk> inks;
    // The lists are moved out, which is possible because the scan's nodes aren't used any more.
    // The name has to be copied, as a map's keys are constant.
    for (auto& [name, pages] : scan.inks)
        inks.push_back({name, std::move(pages)});
    return inks;
}

} // namespace DrunVexa
