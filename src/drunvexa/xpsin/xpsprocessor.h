// CXPSProcessor parses one part of markup. Every element has a start function, which reads its attributes into a
// context. The context collects what the element's children make; at the element's end it makes the element's own
// object and hands that to the context of the parent. So nothing unfinished can be found by name or be left behind.
#pragma once

#include "drunvexa/xpsin/makeobject.h"

#include "common/support/xmlattributes.h"
#include "common/xpspackage/xpsnames.h"
#include "controller/losses.h"
#include "dom/domtypes.h"

#include <map>
#include <memory>

namespace DIZ {

class CXPSLinks;
class CXPSProcessor;
class CXPSResources;
struct CXPSInputPart;

// What the parts of one job share.
struct XPSJobServices {
    IEDLClassFactory* factory;
    bool openXps;
    CXPSResources& resources;
    CXPSLinks& links;
};

// The resources of a ResourceDictionary, by their keys.
class CXPSDictionary : public IRCObject {
public:
    struct Entry {
        shared_ptr<IEDLObject> object;
        uint32_t visualDepth;
    };
    std::unordered_map<CEDLString, Entry> entries;
    // A dictionary in a part of its own remembers its losses, which count for every page that uses it.
    CLossReport losses;
};

// The state of one open element.
class CXPSProcContext {
public:
    explicit CXPSProcContext(const DizChildRules& rules) : childRules(rules) {}
    virtual ~CXPSProcContext() = default;

    // Called when the element has ended. Returns what it has made for its parent, or null.
    virtual shared_ptr<IEDLObject> finish(CXPSProcessor& /*processor*/) { return nullptr; }
    // Takes what a child has made. The child rules have made sure that it is of the right kind.
    virtual void accept(const shared_ptr<IEDLObject>& /*object*/) {}
    // Tells whether the element also makes sense without its last children.
    virtual bool isCanvas() const { return false; }
    // Only the context whose children are resources returns a dictionary.
    virtual CXPSDictionary* getDictionary() { return nullptr; }

    const DizChildRules& childRules;
    CEDLString key;           // Only a resource has a key.
    uint32_t visualDepth = 0; // Visual brushes are nested so deep in the element, with the resources that it uses.
    shared_ptr<CXPSDictionary> scope; // The element declares these resources for its descendants.
};
using XPSContext = std::unique_ptr<CXPSProcContext>;

// If a start function returns null, the element is left out with its content, and that is told as a loss.
using XPSStartFunction = XPSContext (*)(CXPSProcessor& processor, CAttributeReader& attributes);

// Makes the context of an element without children, whose object is made from its attributes alone.
XPSContext finishedWith(const shared_ptr<IEDLObject>& object);

class CXPSProcessor {
public:
    // `documentName` names the fixed document that the part belongs to.
    CXPSProcessor(const XPSJobServices& job, const CEDLString& documentName);
    ~CXPSProcessor();

    // Parses one part, whose root element is the child of the given context. Errors end the part.
    void processPart(const CXPSInputPart& part, CXPSProcContext& root);
    // Stops reading the part.
    void stop() { m_parser.stop(); }
    // Does so after an error in the part. Open canvases keep what they have received so far.
    void finishOpenCanvases();

    const XPSJobServices job;
    const XPSFlavour& flavour;
    const CEDLString documentName;
    // If true, the canvas that holds the appearances of a page's annotations is left out.
    bool processAnnotations = false;

    // ---- For start functions
    const CEDLString& getPartName() const { return m_partName; }
    template<class T> shared_ptr<T> make(const CClassID& classID, CClassParams* record = nullptr) const {
        return makeObject<T>(job.factory, classID, record);
    }
    // Returns the context of the starting element's parent if that is a T, and null otherwise.
    template<class T> T* getParent() const { return dynamic_cast<T*>(m_contexts.back()); }
    bool isInRemoteDictionary() const { return m_contexts.front()->getDictionary(); }
    // Reads x:Key, which an element has exactly when it stands in a dictionary. It is called after the other attributes
    // have been read.
    void finishKeyedAttributes(CAttributeReader& attributes, CXPSProcContext& context) const;

    // Returns the innermost resource of that key, or null. The element that uses it is nested as deeply as it is.
    shared_ptr<IEDLObject> findResource(const CEDLString& key, CXPSProcContext& user) const;
    void openScope(CXPSProcContext& owner, const shared_ptr<CXPSDictionary>& dictionary);

    // Equal colour texts in a part share a brush for each opacity.
    std::map<float, std::unordered_map<CEDLString, shared_ptr<IDOMSolidColorBrush>>> colorBrushes;
    // This tells for each open AlternateContent whether an alternative has been chosen.
    std::vector<bool> alternativeChosen;

    // Makes the row of an element table for a start function.
    template<XPSStartFunction start> static DizElmFunc element(DizName name) {
        return {name,
                [](DizXMLParser& parser, DizName localName, DizName ns, const DizXMLAttributes& list) {
                    CAttributeReader attributes(localName, ns, list);
                    return of(parser).startElement(localName, start(of(parser), attributes));
                },
                [](DizXMLParser& parser, DizName, DizName) { of(parser).endElement(); }};
    }
    static CXPSProcessor& of(DizXMLParser& parser) { return *static_cast<CXPSProcessor*>(parser.m_context); }

private:
    int32_t startElement(DizName name, XPSContext context);
    void endElement();
    XPSContext closeContext();

    DizXMLParser m_parser;
    CEDLString m_partName;
    std::vector<CXPSProcContext*> m_contexts; // These are the root and the open elements.
    std::vector<XPSContext> m_owned;          // This owns the contexts of the open elements.
    std::vector<CXPSProcContext*> m_scopes;   // These open elements declare resources.
};

// Each family of elements lists its rows; xpsprocessor.cpp joins the lists.
using XPSElements = std::vector<DizElmFunc>;
XPSElements fixedPageElements();
XPSElements dictionaryElements();
XPSElements canvasElements();
XPSElements pathElements();
XPSElements glyphsElements();
XPSElements geometryElements();
XPSElements brushElements();
XPSElements gradientElements();
XPSElements visualBrushElements();
XPSElements documentStructureElements();
XPSElements annotationElements();
XPSElements versioningElements();

} // namespace DIZ
