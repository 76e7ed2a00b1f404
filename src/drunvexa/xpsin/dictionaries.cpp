/*
 * Opens scopes of resources for page markup and reads matrices that stand among them. The context
 * of a Resources element remembers its parent as the owner, and a ResourceDictionary inside it
 * opens a scope on that owner: a new one that its children fill, or one from another part if it
 * has a Source. Such a part is read by a processor of its own, under a root context that has no
 * owner and holds the dictionary itself. The job's resources give out the result by the name of
 * the part.
 */
#include "drunvexa/xpsin/dictionaries.h"

#include "drunvexa/xpsin/attributes.h"
#include "drunvexa/xpsin/resources.h"

#include "controller/hostservices.h"
#include "dom/geometry/dommatrix.h"

namespace DIZ {

namespace {

// What a ResourceDictionary stands in: a property element, or a part of its own.
class CResourcesContext : public CXPSProcContext {
public:
    // The owner's descendants see the resources. Without one the dictionary is remote.
    explicit CResourcesContext(CXPSProcContext* owner) : CXPSProcContext(rules()), owner(owner) {}
    // For a part of its own this is the dictionary being filled. Within a page the scope is opened
    // on the owner instead, where it outlasts the Resources element.
    CXPSDictionary* getDictionary() override { return scope.get(); }

    CXPSProcContext* const owner;

private:
    static const DizChildRules& rules() {
        static const DizChildRules oneDictionary{.group = {xpsNames().ResourceDictionary},
                                                 .count = DizChildRules::Count::zeroOrOne};
        return oneDictionary;
    }
};

class CResourceDictProcContext : public CXPSProcContext {
public:
    CResourceDictProcContext(const DizChildRules& rules, CXPSDictionary& dictionary)
        : CXPSProcContext(rules), m_dictionary(dictionary) {}
    CXPSDictionary* getDictionary() override { return &m_dictionary; }

private:
    // Not owned: the scope of the owner, or of the root, keeps the dictionary alive while its
    // element is open.
    CXPSDictionary& m_dictionary;
};

shared_ptr<CXPSDictionary> loadRemoteDictionary(const char* source, CXPSProcessor& page) {
    const auto read = [&](const CXPSInputPart& part) -> shared_ptr<IRCObject> {
        if (part.type != ePartResourceDictionary)
            return nullptr;
        CResourcesContext root(nullptr);
        root.scope = new CRCObjectSingle<CXPSDictionary>;
        // Losses met while reading are kept with the dictionary. They are repeated below at each
        // use, so a page that gets a dictionary read earlier reports them too.
        const CLossScope losses(&root.scope->losses);
        // A separate processor is needed because references inside the dictionary are relative to
        // its own part, not to the page.
        CXPSProcessor processor(page.job, page.documentName);
        processor.processPart(part, root);
        return root.scope;
    };
    const CEDLString name = xpsResolvePartName(page.getPartName(), source);
    const auto dictionary = dynamicCast<CXPSDictionary>(page.job.resources.getParsed(name, read));
    if (!dictionary)
        throwExplained(errMissingResource, "DIZ::xps_ResourceDictionary_Start",
                       "xps_in: unable to locate resource dictionary!", source);
    dictionary->losses.repeat();
    return dictionary;
}

XPSContext startResourceDictionary(CXPSProcessor& processor, CAttributeReader& attributes) {
    const XPSNames& names = xpsNames();
    static const DizChildRules rules{.group = {names.Canvas, names.Glyphs, names.Path, names.SolidColorBrush,
                                               names.LinearGradientBrush, names.RadialGradientBrush, names.VisualBrush,
                                               names.ImageBrush, names.MatrixTransform, names.PathGeometry}};
    auto* resources = processor.getParent<CResourcesContext>();
    if (!resources)
        return nullptr;
    const char* source = attributes.text(names.Source);
    attributes.finish();
    if (!source) {
        // Without an owner there is nothing to open: loadRemoteDictionary has already given the
        // root its scope, and the children fill that.
        if (resources->owner)
            processor.openScope(*resources->owner, new CRCObjectSingle<CXPSDictionary>);
        CXPSProcContext& holder = resources->owner ? *resources->owner : *resources;
        return std::make_unique<CResourceDictProcContext>(rules, *holder.scope);
    }
    // The dictionary at the root of a part must have its resources in itself, so a Source is
    // refused there.
    if (!resources->owner)
        attributes.refuse(names.Source);
    // A Canvas inside a remote dictionary may have resources of its own, but not from yet another
    // part. This also keeps two parts from loading each other without end.
    if (processor.isInRemoteDictionary())
        throwError(errRemoteDictionary);
    processor.openScope(*resources->owner, loadRemoteDictionary(source, processor));
    return finishedWith(nullptr);
}

XPSContext startMatrixTransform(CXPSProcessor& processor, CAttributeReader& attributes) {
    const auto matrix = processor.make<IDOMMatrix>(classid::CDOMMatrix);
    // The context is made before the matrix is read because convert_matrix_str needs it as the
    // user for looking up a reference. It already holds the matrix object, whose value is set at
    // the end.
    XPSContext context = finishedWith(matrix);
    const char* text = attributes.requiredText(xpsNames().Matrix);
    processor.finishKeyedAttributes(attributes, *context);
    Matrix value;
    if (!convert_matrix_str(text, value, processor, *context))
        return nullptr;
    matrix->setMatrix(value);
    return context;
}

} // namespace

XPSContext startResources(CXPSProcessor& processor, CAttributeReader&) {
    return std::make_unique<CResourcesContext>(processor.getParent<CXPSProcContext>());
}

XPSElements dictionaryElements() {
    return {
        CXPSProcessor::element<startResourceDictionary>(xpsNames().ResourceDictionary),
        CXPSProcessor::element<startMatrixTransform>(xpsNames().MatrixTransform),
    };
}

} // namespace DIZ
