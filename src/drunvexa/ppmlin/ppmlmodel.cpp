#include "drunvexa/ppmlin/ppmlmodel.h"

#include "controller/edlerror.h"
#include "controller/text/numbertext.h"

#include <pugixml.hpp>

#include <array>
#include <charconv>
#include <cmath>

using namespace DIZ;

namespace DrunVexa::ppml {

namespace {

using Element = pugi::xml_node;

std::string toLower(std::string_view text) {
    std::string lower(text);
    stringToLower(lower);
    return lower;
}

// A number that is missing or not finite is 0, and reading ends at the first thing that is no number.
template<size_t count> std::array<double, count> readNumbers(Element element, const char* attribute) {
    std::string_view text = element.attribute(attribute).value();
    std::array<double, count> numbers{};
    for (double& number : numbers) {
        text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n+"), text.size()));
        text.remove_prefix(size_t(std::from_chars(text.begin(), text.end(), number).ptr - text.begin()));
        if (!std::isfinite(number))
            number = 0;
    }
    return numbers;
}

Box readBox(Element element, const char* attribute) {
    const auto [x1, y1, x2, y2] = readNumbers<4>(element, attribute);
    return {x1, y1, x2, y2};
}

Point readPosition(Element element) {
    const auto [x, y] = readNumbers<2>(element, "Position");
    return {x, y};
}

Size readDimensions(Element element) {
    const auto [width, height] = readNumbers<2>(element, "Dimensions");
    return {width, height};
}

// The view of an element is its last "VIEW".
ViewRecord readView(Element parent) {
    ViewRecord view;
    for (const Element element : parent.children("VIEW")) {
        view = {{}, readBox(element.child("CLIP_RECT"), "Rectangle")};
        if (const Element transform = element.child("TRANSFORM")) {
            const auto [a, b, c, d, e, f] = readNumbers<6>(transform, "Matrix");
            view.matrix = Matrix(a, b, c, d, e, f);
        }
    }
    return view;
}

DataItem readInternalData(Element element) {
    const bool isBase64 = toLower(element.attribute("Encoding").value()) == "base64";
    DataItem item{isBase64 ? DataItem::Form::base64 : DataItem::Form::text, {}};
    for (const Element child : element.children())
        item.value += child.value();
    return item;
}

std::vector<DataItem> readDataItems(Element parent) {
    std::vector<DataItem> items;
    for (const Element element : parent.children()) {
        const std::string_view name = element.name();
        if (name == "INTERNAL_DATA")
            items.push_back(readInternalData(element));
        else if (name == "EXTERNAL_DATA")
            items.push_back({DataItem::Form::entry, element.attribute("Src").value()});
        else if (name == "EXTERNAL_DATA_ARRAY")
            items.push_back({DataItem::Form::arrayEntry, element.attribute("Src").value()});
    }
    return items;
}

std::vector<ObjectRecord> readObjects(Element parent) {
    std::vector<ObjectRecord> objects;
    for (const Element element : parent.children("OBJECT")) {
        for (const Element sourceElement : element.children("SOURCE")) {
            SourceRecord source;
            source.kind = mimeTypeCode(sourceElement.attribute("Format").value());
            source.dimensions = readDimensions(sourceElement);
            source.clippingBox = readBox(sourceElement, "ClippingBox");
            source.items = readDataItems(sourceElement);
            for (const Element array : sourceElement.children("EXTERNAL_DATA_ARRAY"))
                source.index = array.attribute("Index").as_int();
            objects.push_back({readPosition(element), readView(element), std::move(source)});
        }
    }
    return objects;
}

ReusableObject readReusableObject(Element element, size_t firstUser) {
    ReusableObject object{firstUser, readView(element), readObjects(element), {}};
    for (const Element list : element.children("OCCURRENCE_LIST")) {
        for (const Element occurrence : list.children("OCCURRENCE"))
            object.occurrences.push_back({occurrence.attribute("Name").value(),
                                          parseScope(occurrence.attribute("Scope").value()), readView(occurrence)});
    }
    return object;
}

SuppliedResource readSuppliedResource(Element element) {
    SuppliedResource resource{
        mimeTypeCode(element.attribute("Format").value()), parseScope(element.attribute("Scope").value()), {}};
    const std::string source = element.attribute("Src").value();
    resource.items = source.empty() ? readDataItems(element) : std::vector<DataItem>{{DataItem::Form::entry, source}};
    return resource;
}

// Reads what a level defines. Its other children go to `readChild`, which appends those it knows to `children`.
template<class Child, class F>
void readLevel(Element parent, Level& level, const std::vector<Child>& children, F&& readChild) {
    for (const Element element : parent.children()) {
        const std::string_view name = element.name();
        if (name == "PAGE_DESIGN") {
            level.trimBox = readBox(element, "TrimBox");
            level.bleedBox = readBox(element, "BleedBox");
        } else if (name == "SUPPLIED_RESOURCES") {
            for (const Element resource : element.children("SUPPLIED_RESOURCE"))
                level.suppliedResources.emplace(resource.attribute("Name").value(), readSuppliedResource(resource));
        } else if (name == "REQUIRED_RESOURCES") {
            for (const Element reference : element.children("SUPPLIED_RESOURCE_REF"))
                level.requiredResources.emplace_back(reference.attribute("Name").value());
        } else if (name == "REUSABLE_OBJECT") {
            level.reusableObjects.push_back(readReusableObject(element, children.size()));
        } else {
            readChild(name, element);
        }
    }
}

Mark readMark(Element element) {
    Mark mark{readPosition(element), readView(element), readObjects(element), {}};
    for (const Element reference : element.children("OCCURRENCE_REF"))
        mark.occurrenceReference = reference.attribute("Ref").value();
    for (const Element reference : element.children("SEGMENT_REF"))
        mark.hasSegmentReference = *reference.attribute("Ref").value() != '\0';
    return mark;
}

Page readPage(Element element) {
    Page page;
    readLevel(element, page, page.marks, [&](std::string_view name, Element child) {
        if (name == "MARK")
            page.marks.push_back(readMark(child));
    });
    return page;
}

Document readDocument(Element element) {
    Document document;
    document.dimensions = readDimensions(element);
    document.copies = element.attribute("DocumentCopies").as_int(1);
    readLevel(element, document, document.pages, [&](std::string_view name, Element child) {
        if (name == "PAGE")
            document.pages.push_back(readPage(child));
    });
    return document;
}

Job readJob(Element element) {
    Job job;
    readLevel(element, job, job.documents, [&](std::string_view name, Element child) {
        if (name == "DOCUMENT")
            job.documents.push_back(readDocument(child));
    });
    return job;
}

} // namespace

eScope parseScope(std::string_view text) {
    const std::string lower = toLower(text);
    if (lower == "ppml")
        return eScopePPML;
    if (lower == "job")
        return eScopeJob;
    return lower == "document" ? eScopeDocument : eScopeLocal;
}

ContentKind mimeTypeCode(std::string_view format) {
    static constexpr std::pair<std::string_view, ContentKind> kinds[] = {
        {"application/postscript", ContentKind::postScript},
        {"application/pdf", ContentKind::pdf},
        {"application/vnd.hp-PCL", ContentKind::pcl5},
        {"application/vnd.hp-PCLXL", ContentKind::pclXL},
        {"image/tiff", ContentKind::tiff},
        {"image/jpeg", ContentKind::jpeg},
        {"image/png", ContentKind::png},
    };
    for (const auto& [name, kind] : kinds) {
        if (name == format)
            return kind;
    }
    return ContentKind::unknown;
}

bool isPageDescriptionKind(ContentKind kind) {
    return kind == ContentKind::postScript || kind == ContentKind::pdf || kind == ContentKind::pcl5 ||
           kind == ContentKind::pclXL;
}

RootObject parsePPML(std::string& xml) {
    if (xml.empty())
        throwError(errUndefined);
    // With its default options the parser neither expands the entities that a DOCTYPE declares nor fetches anything.
    pugi::xml_document document;
    const pugi::xml_parse_result result = document.load_buffer_inplace(xml.data(), xml.size());
    if (result.status == pugi::status_out_of_memory)
        throwError(errOutOfMemory);
    if (!result)
        throwError(errGeneral, "invalid PPML file");

    RootObject root;
    readLevel(document.child("PPML"), root, root.jobs, [&](std::string_view name, Element child) {
        if (name == "JOB" || name == "DOCUMENT_SET")
            root.jobs.push_back(readJob(child));
    });
    return root;
}

} // namespace DrunVexa::ppml
