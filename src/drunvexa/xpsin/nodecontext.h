// What Canvas, Path and Glyphs have in common: a name, a key, a link, a clip, an opacity and its mask, a
// transformation.
#pragma once

#include "drunvexa/xpsin/attributes.h"
#include "drunvexa/xpsin/links.h"
#include "drunvexa/xpsin/properties.h"

#include "dom/paint/dombrush.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domnode.h"
#include "dom/documents/domtarget.h"

namespace DIZ {

template<class T> class CNodeContext : public CRecordContext<T> {
public:
    CNodeContext(const DizChildRules& rules, const shared_ptr<T>& node) : CRecordContext<T>(rules), node(node) {}

    // Reads the common attributes, after the element has asked for its own. Returns false if the element has to be left
    // out.
    bool finishAttributes(CXPSProcessor& processor, CAttributeReader& attributes) {
        const XPSNames& names = xpsNames();
        auto& data = this->data;
        attributes.optional(names.Opacity, attr_unit_float, data.opacity);
        attributes.optional(names.lang, attr_language, data.language, xmlNamespace());
        const char* name = attributes.text(names.Name);
        const char* link = attributes.text(names.FixedPage_NavigateUri);
        const char* transform = attributes.text(names.RenderTransform);
        const char* mask = attributes.text(names.OpacityMask);
        const char* clip = attributes.text(names.Clip);
        processor.finishKeyedAttributes(attributes, *this);

        convert_ext_attributes(processor, *node, attributes.getAll());
        CXPSLinks& links = processor.job.links;
        if (name)
            node->setUserData(links.registerName(processor.documentName, name));
        if (link)
            data.target = links.resolveNavigateUri(link, processor.getPartName(), processor.documentName);
        this->transformSet = convertTransformAttribute(transform, data.renderTransform, processor, *this);
        if (const std::optional<CEDLString> key = mask ? parse_static_resource_str(mask) : std::nullopt) {
            data.opacityMask = dynamicCast<IDOMBrush>(processor.findResource(*key, *this));
            if (!data.opacityMask)
                return false;
        }
        if (clip)
            data.clip = convert_geometry_str(clip, processor, *this);
        return !clip || data.clip;
    }

    void accept(const shared_ptr<IEDLObject>& child) override { node->appendChild(dynamicCast<IDOMNode>(child)); }

    shared_ptr<IEDLObject> finish(CXPSProcessor&) override {
        if (!node->init(&this->data))
            throwError(errUndefined);
        node->markComplete();
        return node;
    }

    const shared_ptr<T> node;
};

// Reads the accessibility attributes that Canvas and Path have.
template<class Data> void readAutomationProperties(CAttributeReader& attributes, Data& data) {
    attributes.optional(xpsNames().AutomationProperties_Name, attr_wide_string, data.automationName);
    attributes.optional(xpsNames().AutomationProperties_HelpText, attr_wide_string, data.automationHelpText);
}

} // namespace DIZ
