#include "drunvexa/ppmlin/ppmlplan.h"

#include "controller/edlerror.h"

#include <algorithm>
#include <unordered_map>

using namespace DIZ;

namespace DrunVexa::ppml {

namespace {

// A few lines of XML can place a large reusable object on many pages, so the plan is bounded by itself.
constexpr uint64_t mostPlacements = 50'000'000;

struct NamedOccurrence {
    const ReusableObject* object;
    const ViewRecord* view;
};

// A level that the walk is in, with the names that hold there: its own, and those that inner levels gave a wider scope.
struct OpenLevel {
    const Level* level;
    Box trimBox;
    size_t nextReusableObject = 0;
    std::unordered_map<std::string_view, NamedOccurrence> occurrences = {};
    std::unordered_map<std::string_view, const SuppliedResource*> resources = {};
};

template<class T> void appendBytes(std::string& key, const T& value) {
    key.append(reinterpret_cast<const char*>(&value), sizeof value);
}

// One walk over the model in document order. The open levels are a stack: the PPML element is at depth 0, and a scope's
// code is one more than the depth that it names.
class CPlanner {
public:
    Plan plan(const RootObject& root) {
        enter(root, root.trimBox);
        forEachChild(root.jobs, [&](const Job& job) {
            enter(job, job.trimBox);
            forEachChild(job.documents, [&](const Document& document) { planDocument(document); });
            leave();
        });
        return std::move(m_plan);
    }

private:
    // ---- Levels and scopes

    void enter(const Level& level, const Box& trimBox) {
        const bool inherits = !trimBox.isSet() && !m_levels.empty();
        m_levels.push_back({&level, inherits ? m_levels.back().trimBox : trimBox});
        for (const auto& [name, resource] : level.suppliedResources) {
            m_levels.back().resources.emplace(name, &resource);
            if (OpenLevel* wider = findLevel(resource.scope))
                wider->resources.emplace(name, &resource);
        }
    }

    // A resource of wider scope takes the place of an older one of its name only when its own level ends.
    void leave() {
        for (const auto& [name, resource] : m_levels.back().level->suppliedResources) {
            if (OpenLevel* wider = findLevel(resource.scope))
                wider->resources[name] = &resource;
        }
        m_levels.pop_back();
    }

    // Returns null for a scope that is narrower than the innermost open level.
    OpenLevel* findLevel(eScope scope) {
        if (scope == eScopeLocal)
            return &m_levels.back();
        return size_t(scope) <= m_levels.size() ? &m_levels[size_t(scope) - 1] : nullptr;
    }

    // Each child sees the reusable objects that stand before it.
    template<class Child, class F> void forEachChild(const std::vector<Child>& children, F&& visit) {
        for (size_t i = 0; i < children.size(); ++i) {
            defineReusableObjects(i);
            visit(children[i]);
        }
        defineReusableObjects(children.size());
    }

    void defineReusableObjects(size_t user) {
        const std::vector<ReusableObject>& objects = m_levels.back().level->reusableObjects;
        size_t& next = m_levels.back().nextReusableObject;
        for (; next < objects.size() && objects[next].firstUser <= user; ++next) {
            // A later object hides an earlier one, but within one list the first occurrence of a name holds.
            const std::vector<Occurrence>& occurrences = objects[next].occurrences;
            for (auto occurrence = occurrences.rbegin(); occurrence != occurrences.rend(); ++occurrence) {
                if (OpenLevel* level = findLevel(occurrence->scope))
                    level->occurrences[occurrence->name] = {&objects[next], &occurrence->view};
            }
        }
    }

    const NamedOccurrence* findOccurrence(std::string_view name) const {
        for (auto level = m_levels.rbegin(); level != m_levels.rend(); ++level) {
            if (const auto found = level->occurrences.find(name); found != level->occurrences.end())
                return &found->second;
        }
        return nullptr;
    }

    // A name is looked up from the innermost level that requires it outward.
    std::vector<const SuppliedResource*> collectRequiredResources() const {
        std::unordered_map<std::string_view, size_t> innermostDepth;
        for (size_t depth = 0; depth < m_levels.size(); ++depth) {
            for (const std::string& name : m_levels[depth].level->requiredResources)
                innermostDepth[name] = depth;
        }
        std::vector<const SuppliedResource*> resources;
        for (const OpenLevel& level : m_levels) {
            for (const std::string& name : level.level->requiredResources) {
                if (const SuppliedResource* resource = findResource(name, innermostDepth[name]))
                    resources.push_back(resource);
            }
        }
        return resources;
    }

    const SuppliedResource* findResource(std::string_view name, size_t fromDepth) const {
        for (size_t depth = fromDepth + 1; depth-- > 0;) {
            if (const auto found = m_levels[depth].resources.find(name); found != m_levels[depth].resources.end())
                return found->second;
        }
        return nullptr;
    }

    // ---- Documents, pages and marks

    void planDocument(const Document& document) {
        const bool hasDesign = document.trimBox.isSet() && document.bleedBox.isSet();
        const Size& size = document.dimensions;
        enter(document, !hasDesign && size.isSet() ? Box{0, 0, size.width, size.height} : document.trimBox);
        DocumentPlan& plan = m_plan.documents.emplace_back();
        if (document.copies > 0) {
            const uint64_t pageCount = uint64_t(document.copies) * document.pages.size();
            m_totalPages += pageCount;
            if (m_totalPages > UINT32_MAX)
                throwError(errGeneral, "invalid PPML file");
            plan.pageCount = uint32_t(pageCount);
            m_hasCopies = document.copies > 1;
            forEachChild(document.pages, [&](const Page& page) { planPage(page, plan.pages.emplace_back()); });
        }
        leave();
    }

    void planPage(const Page& page, PagePlan& plan) {
        enter(page, page.trimBox);
        plan.size = {m_levels.back().trimBox.x2, m_levels.back().trimBox.y2};
        m_pageResources = collectRequiredResources();
        if (!std::ranges::all_of(m_pageResources, isPageDescriptionKind, &SuppliedResource::kind))
            fail(plan, "unsupported PPML Resource type");
        forEachChild(page.marks, [&](const Mark& mark) { planMark(mark, plan); });
        leave();
    }

    static void fail(PagePlan& plan, const char* reason) {
        if (!plan.failure)
            plan.failure = reason;
    }

    void planMark(const Mark& mark, PagePlan& plan) {
        if (mark.hasSegmentReference) {
            fail(plan, "Unexpected SEGMENT_REF");
        } else if (mark.occurrenceReference.empty()) {
            for (const ObjectRecord& object : mark.objects)
                planObject({mark.position, &mark.view, nullptr, &object}, plan);
        } else if (const NamedOccurrence* occurrence = findOccurrence(mark.occurrenceReference)) {
            for (const ObjectRecord& object : occurrence->object->objects)
                planObject({mark.position, &occurrence->object->view, occurrence->view, &object}, plan);
        } else {
            plan.unknownOccurrences.push_back(mark.occurrenceReference);
        }
    }

    // The items of a page description are one file together; each item of an image is an image of its own.
    void planObject(MarkPlacement placement, PagePlan& plan) {
        const SourceRecord& source = placement.object->source;
        const auto place = [&](std::span<const DataItem> items, int32_t index) {
            if (++m_placements > mostPlacements)
                throwError(errOutOfMemory);
            placement.content = findPiece(findFile(source, items), index);
            plan.placements.push_back(placement);
        };
        if (source.items.empty())
            return;
        if (source.kind == ContentKind::unknown) {
            fail(plan, "unsupported PPML Mark mime type");
        } else if (isPageDescriptionKind(source.kind)) {
            place(source.items, source.index);
        } else {
            for (const DataItem& item : source.items) {
                const bool hasFrames = source.kind == ContentKind::tiff && item.form == DataItem::Form::arrayEntry;
                place({&item, 1}, hasFrames ? source.index : 0);
            }
        }
    }

    // ---- Content

    const ContentFile* findFile(const SourceRecord& source, std::span<const DataItem> items) {
        ContentFile file{source.kind, items, {}, {}};
        if (source.kind == ContentKind::postScript)
            file.leastPaper = source.dimensions;
        // A resource helps only a program of its own language, and a PDF file has no room for one.
        for (const SuppliedResource* resource : m_pageResources) {
            if (resource->kind == source.kind && source.kind != ContentKind::pdf)
                file.resources.push_back(resource);
        }

        std::string key;
        appendBytes(key, file.kind);
        appendBytes(key, file.leastPaper);
        appendBytes(key, file.resources.size());
        for (const SuppliedResource* resource : file.resources)
            appendBytes(key, resource);
        for (const DataItem& item : items) {
            appendBytes(key, item.isInline() ? &item : nullptr);
            if (!item.isInline())
                key += item.value + '\0';
        }
        const ContentFile*& known = m_files[key];
        if (!known)
            known = &m_plan.files.emplace_back(std::move(file));
        return known;
    }

    const ContentPiece* findPiece(const ContentFile* file, int32_t index) {
        ContentPiece*& known = m_pieces[{file, index}];
        if (known)
            known->isReused = true;
        else
            known = &m_plan.pieces.emplace_back(ContentPiece{file, index, m_hasCopies});
        return known;
    }

    Plan m_plan;
    std::vector<OpenLevel> m_levels;
    std::vector<const SuppliedResource*> m_pageResources;
    bool m_hasCopies = false; // said of the current document
    uint64_t m_totalPages = 0, m_placements = 0;
    std::unordered_map<std::string, const ContentFile*> m_files;
    std::map<std::pair<const ContentFile*, int32_t>, ContentPiece*> m_pieces;
};

} // namespace

Plan planDocuments(const RootObject& root) { return CPlanner().plan(root); }

} // namespace DrunVexa::ppml
