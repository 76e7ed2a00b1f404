// Our own annotations part: PDF dictionaries as markup, with appearances as pieces of a page. It is read into a
// storage, and then made what a PDF file would have had.
#pragma once

#include "drunvexa/xpsin/xpsprocessor.h"

#include "drunvexa/pdfdocumentstorage.h"

#include <functional>
#include <optional>

namespace DIZ {

class IXPSDocProvider;

// The annotations as they were written: lengths are in the units of XPS, annotations refer to each other by names, and
// to pages by numbers.
struct XPSAnnotations {
    struct Annotation {
        shared_ptr<DrunVexa::IPDFDictionary> dictionary;
        int32_t pageNumber = 0;
        Rect box{0, 0, 0, 0};
    };

    // The storage holds the dictionaries and streams inside the annotations. Its catalogue has the forms of the
    // appearances.
    shared_ptr<CPDFDocumentStorage> storage;
    std::vector<Annotation> annotations;
    shared_ptr<DrunVexa::IPDFDictionary> form; // It is null if the document has no interactive form.
};

XPSAnnotations readAnnotationsPart(CXPSProcessor& processor, IXPSDocProvider& provider, const CXPSInputPart& part);

struct XPSPagePlace {
    uint32_t index; // It counts among the pages that are read.
    double width, height;
};
// Finds a page by its number in the fixed document, from 1. Returns nothing for a page that isn't there or isn't read.
using XPSFindPage = std::function<std::optional<XPSPagePlace>(int32_t number)>;

// Enters the annotations and the form into the storage, together with the pages that have annotations or are link
// targets.
void linkAnnotations(XPSAnnotations& annotations, const XPSFindPage& findPage);

} // namespace DIZ
