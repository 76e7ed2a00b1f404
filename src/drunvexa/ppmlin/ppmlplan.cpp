#include "drunvexa/ppmlin/ppmlplan.h"

#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "platform/workbudget.h"

#include <algorithm>
#include <unordered_map>

using namespace DIZ;

namespace DrunVexa::ppml {

namespace {

struct NamedOccurrence {
    const ReusableObject* object;
    const ViewRecord* view;
};

// What a name stands for can change from page to page. Definitions are counted in document order, and the count at
// which a page begins, its moment, tells which of them it sees.
template<class T> class CDatedNames {
public:
    void define(std::string_view name, uint64_t moment, const T& meaning) {
        m_names[name].emplace_back(moment, meaning);
    }
    const T* find(std::string_view name, uint64_t moment) const {
        const auto known = m_names.find(name);
        if (known == m_names.end())
            return nullptr;
        const auto after =
            std::ranges::upper_bound(known->second, moment, {}, [](const auto& entry) { return entry.first; });
        return after == known->second.begin() ? nullptr : &std::prev(after)->second;
    }

private:
    std::unordered_map<std::string_view, std::vector<std::pair<uint64_t, T>>> m_names;
};

struct Names {
    CDatedNames<NamedOccurrence> occurrences;
    CDatedNames<const SuppliedResource*> resources;
};

} // namespace

// A level with the names that hold there: its own, and those that inner levels gave a wider scope.
struct OpenLevel {
    const Level* level;
    OpenLevel* outer;
    Box trimBox;
    size_t depth = outer ? outer->depth + 1 : 0; // The PPML element is at depth 0.
    std::unique_ptr<Names> names = {};           // Hardly any document or page defines some.

    Names& getNames() {
        if (!names)
            names = std::make_unique<Names>();
        return *names;
    }
};

namespace {

OpenLevel openLevel(const Level& level, OpenLevel* outer) {
    return {&level, outer, level.trimBox.isSet() || !outer ? level.trimBox : outer->trimBox};
}

// Walks through definitions in document order. A scope's code is one more than the depth that it names.
class CDefinitions {
public:
    // With a page, only what the page defines for itself is noted: the rest was noted when the document was read.
    explicit CDefinitions(uint64_t moment = 0, const OpenLevel* page = nullptr, bool isCounting = true)
        : m_moment(moment), m_page(page), m_isCounting(isCounting) {}

    uint64_t getMoment() const { return m_moment; }

    void enter(OpenLevel& level) {
        for (const auto& [name, resource] : level.level->getDefinitions().suppliedResources) {
            advance();
            note(&level, [&](Names& names) { names.resources.define(name, m_moment, &resource); });
            note(findLevel(level, resource.scope), [&](Names& names) {
                if (!names.resources.find(name, m_moment))
                    names.resources.define(name, m_moment, &resource);
            });
        }
    }

    // A resource of wider scope takes the place of an older one of its name only when its own level ends.
    void leave(OpenLevel& level) {
        for (const auto& [name, resource] : level.level->getDefinitions().suppliedResources) {
            advance();
            note(findLevel(level, resource.scope),
                 [&](Names& names) { names.resources.define(name, m_moment, &resource); });
        }
    }

    // Each child sees the reusable objects that stand before it.
    template<class Children, class F> void forEachChild(OpenLevel& level, Children& children, F&& visit) {
        size_t next = 0;
        for (size_t i = 0; i < children.size(); ++i) {
            defineReusableObjects(level, i, next);
            visit(children[i]);
        }
        defineReusableObjects(level, children.size(), next);
    }

private:
    void advance() { m_moment += m_isCounting; }

    template<class F> void note(OpenLevel* level, F&& define) {
        if (level && (!m_page || level == m_page))
            define(level->getNames());
    }

    // Returns null for a scope that is narrower than the level.
    static OpenLevel* findLevel(OpenLevel& level, eScope scope) {
        if (scope == eScopeLocal)
            return &level;
        OpenLevel* found = size_t(scope) <= level.depth + 1 ? &level : nullptr;
        while (found && found->depth + 1 > size_t(scope))
            found = found->outer;
        return found;
    }

    void defineReusableObjects(OpenLevel& level, size_t user, size_t& next) {
        const std::vector<ReusableObject>& objects = level.level->getDefinitions().reusableObjects;
        for (; next < objects.size() && objects[next].firstUser <= user; ++next) {
            advance();
            // A later object hides an earlier one, but within one list the first occurrence of a name holds.
            const std::vector<Occurrence>& occurrences = objects[next].occurrences;
            for (auto occurrence = occurrences.rbegin(); occurrence != occurrences.rend(); ++occurrence)
                note(findLevel(level, occurrence->scope), [&](Names& names) {
                    names.occurrences.define(occurrence->name, m_moment, {&objects[next], &occurrence->view});
                });
        }
    }

    uint64_t m_moment;
    const OpenLevel* const m_page;
    const bool m_isCounting;
};

class CPagePlanner {
public:
    CPagePlanner(const RootObject& root, const std::shared_ptr<const Page>& page, const PageText& text,
                 OpenLevel& document, bool hasCopies)
        : m_root(root), m_hasCopies(hasCopies), m_level(openLevel(*page, &document)),
          m_definitions(text.moment, &m_level, bool(text.whole)) {
        m_plan.page = page;
    }

    PagePlan plan() {
        m_definitions.enter(m_level);
        m_plan.size = {m_level.trimBox.x2, m_level.trimBox.y2};
        m_resources = collectRequiredResources();
        if (!std::ranges::all_of(m_resources, isPageDescriptionKind, &SuppliedResource::kind))
            fail("unsupported PPML Resource type");
        m_definitions.forEachChild(m_level, m_plan.page->marks, [this](const Mark& mark) { planMark(mark); });
        return std::move(m_plan);
    }

private:
    const NamedOccurrence* findOccurrence(std::string_view name) const {
        for (const OpenLevel* level = &m_level; level; level = level->outer) {
            if (const auto* found =
                    level->names ? level->names->occurrences.find(name, m_definitions.getMoment()) : nullptr)
                return found;
        }
        return nullptr;
    }

    // A name is looked up from the innermost level that requires it outward.
    std::vector<const SuppliedResource*> collectRequiredResources() const {
        std::vector<const OpenLevel*> levels; // the outermost first
        for (const OpenLevel* level = &m_level; level; level = level->outer)
            levels.insert(levels.begin(), level);
        std::unordered_map<std::string_view, const OpenLevel*> innermost;
        for (const OpenLevel* level : levels)
            for (const std::string& name : level->level->getDefinitions().requiredResources)
                innermost[name] = level;
        std::vector<const SuppliedResource*> resources;
        for (const OpenLevel* level : levels)
            for (const std::string& name : level->level->getDefinitions().requiredResources)
                if (const SuppliedResource* resource = findResource(name, innermost[name]))
                    resources.push_back(resource);
        return resources;
    }

    const SuppliedResource* findResource(std::string_view name, const OpenLevel* from) const {
        for (const OpenLevel* level = from; level; level = level->outer) {
            if (const auto* found =
                    level->names ? level->names->resources.find(name, m_definitions.getMoment()) : nullptr)
                return *found;
        }
        return nullptr;
    }

    void fail(const char* reason) {
        if (!m_plan.failure)
            m_plan.failure = reason;
    }

    void planMark(const Mark& mark) {
        if (mark.hasSegmentReference) {
            fail("Unexpected SEGMENT_REF");
        } else if (mark.occurrenceReference.empty()) {
            for (const ObjectRecord& object : mark.objects)
                planObject({mark.position, &mark.view, nullptr, &object});
        } else if (const NamedOccurrence* occurrence = findOccurrence(mark.occurrenceReference)) {
            for (const ObjectRecord& object : occurrence->object->objects)
                planObject({mark.position, &occurrence->object->view, occurrence->view, &object});
        } else {
            m_plan.unknownOccurrences.push_back(mark.occurrenceReference);
        }
    }

    // The items of a page description are one file together; each item of an image is an image of its own.
    void planObject(MarkPlacement placement) {
        const SourceRecord& source = placement.object->source;
        const auto place = [&](std::span<const DataItem> items, int32_t index) {
            // A few lines of XML can place a large reusable object any number of times.
            constexpr uint64_t price =
                platform::work_budget::per_kept_mark + sizeof(MarkPlacement) * platform::work_budget::per_kept_byte;
            if (!m_budget.spend(price))
                throwError(errTooMuchWork, "a page places its objects too often");
            placement.content = makePiece(makeFile(source, items), index, placement.occurrenceView);
            m_plan.placements.push_back(placement);
        };
        if (source.items.empty())
            return;
        if (source.kind == ContentKind::unknown) {
            fail("unsupported PPML Mark mime type");
        } else if (isPageDescriptionKind(source.kind)) {
            place(source.items, source.index);
        } else {
            for (const DataItem& item : source.items) {
                const bool hasFrames = source.kind == ContentKind::tiff && item.form == DataItem::Form::arrayEntry;
                place({&item, 1}, hasFrames ? source.index : 0);
            }
        }
    }

    ContentFile makeFile(const SourceRecord& source, std::span<const DataItem> items) const {
        ContentFile file{source.kind, items, {}, {}};
        if (source.kind == ContentKind::postScript)
            file.leastPaper = source.dimensions;
        // A resource helps only a program of its own language, and a PDF file has no room for one.
        for (const SuppliedResource* resource : m_resources) {
            if (resource->kind == source.kind && source.kind != ContentKind::pdf)
                file.resources.push_back(resource);
        }
        hashValue(int32_t(file.kind), file.id);
        hashValue(file.leastPaper.width, file.id);
        hashValue(file.leastPaper.height, file.id);
        for (const SuppliedResource* resource : file.resources)
            for (const DataItem& item : resource->items)
                hashItem(item, file.id);
        for (const DataItem& item : items)
            hashItem(item, file.id);
        return file;
    }

    static void hashItem(const DataItem& item, uint64_t& state) {
        hashValue(int32_t(item.form), state);
        hashValue(item.hash, state);
    }

    ContentPiece makePiece(ContentFile file, int32_t index, bool isReusableObject) const {
        const bool isRepeated = m_root.repeatedEntries.contains(file.items.front().hash);
        uint64_t id = file.id;
        hashValue(index, id);
        return {std::move(file), index, m_hasCopies || isReusableObject || isRepeated, id};
    }

    const RootObject& m_root;
    const bool m_hasCopies;
    PagePlan m_plan;
    OpenLevel m_level;
    CDefinitions m_definitions;
    std::vector<const SuppliedResource*> m_resources;
    platform::work_budget m_budget;
};

} // namespace

CPlan::CPlan(const shared_ptr<IRAInputStream>& text, uint64_t mostMemory, uint32_t lastPage)
    : m_text(text, mostMemory), m_reader(m_text), m_root(m_reader.readDocument()), m_lastPlans(0, 64) {
    CDefinitions definitions;
    const auto open = [&](const Level& level, OpenLevel* outer) -> OpenLevel& {
        OpenLevel& opened = m_levels.emplace_back(openLevel(level, outer));
        definitions.enter(opened);
        return opened;
    };
    const auto passPage = [&](PageText& page, OpenLevel& document) {
        page.moment = definitions.getMoment();
        if (!page.whole)
            return;
        OpenLevel level = openLevel(*page.whole, &document);
        definitions.enter(level);
        definitions.forEachChild(level, page.whole->marks, [](const Mark&) {});
        definitions.leave(level);
    };
    const auto passDocument = [&](Document& document, OpenLevel& job) {
        OpenLevel& level = open(document, &job);
        const uint64_t pageCount = uint64_t(std::max(document.copies, 0)) * document.pages.size();
        // A page of its own takes about so much memory while it is read. Copies take none, but they count as if they
        // did: a few bytes could ask for pages that fill any disk. A million pages are always affordable. Of a larger
        // run, the first pages can still be had.
        constexpr uint64_t perPage = 768;
        const uint64_t pagesSoFar = m_pageCount + pageCount;
        if (pagesSoFar > UINT32_MAX || std::min<uint64_t>(pagesSoFar, lastPage) > mostMemory / perPage)
            throwError(errTooMuchWork, "the PPML file has too many pages or copies for its size");
        m_documents.push_back({&document, &level, uint32_t(pageCount), m_pageCount});
        m_pageCount += uint32_t(pageCount);
        if (document.copies > 0)
            definitions.forEachChild(level, document.pages, [&](PageText& page) { passPage(page, level); });
        definitions.leave(level);
        if (!level.names) {
            m_documents.back().level = &job;
            m_levels.pop_back();
        }
    };
    OpenLevel& root = open(m_root, nullptr);
    definitions.forEachChild(root, m_root.jobs, [&](Job& job) {
        OpenLevel& level = open(job, &root);
        definitions.forEachChild(level, job.documents, [&](Document& document) { passDocument(document, level); });
        definitions.leave(level);
    });
}

CPlan::~CPlan() = default;

std::shared_ptr<const PagePlan> CPlan::getPage(size_t document, uint32_t page) const {
    const DocumentPlan& plan = m_documents[document];
    const PageText& text = plan.document->pages[page % plan.document->pages.size()];
    const auto key = uint64_t(text.start);
    CEDLLock lock(m_lock);
    std::shared_ptr<const PagePlan> planned = m_lastPlans.get(key);
    if (!planned) {
        OpenLevel nameless = openLevel(*plan.document, plan.level);
        OpenLevel& level = plan.level->level == plan.document ? *plan.level : nameless;
        planned = std::make_shared<const PagePlan>(
            CPagePlanner(m_root, m_reader.readPage(text), text, level, plan.document->copies > 1).plan());
        m_lastPlans.insert(key, planned);
    }
    return planned;
}

} // namespace DrunVexa::ppml
