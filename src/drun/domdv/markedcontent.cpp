// Marked content of pages: what belongs to a layer is drawn into groups that name it.
#include "drun/domdv/domdvinstance.h"

#include "dom/contentdetails.h"
#include "rip/pdf/exec_state.h"
#include "rip/pdf/resources.h"

namespace DrunVexa {

using namespace DIZ;
using rip::operator""_n;

void CDomDvInstance::beginMarkedContent(rip::ps_value tag, rip::ps_value properties) {
    flushText();
    shared_ptr<IOptionalContentDetails> layer;
    if (tag == "OC"_n) {
        const rip::pdf_exec_state* content = rip::pdf_current_exec(m_context);
        if (properties.is_name() && content)
            properties = rip::pdf_resource_lookup(content->resources, rip::resource_category::properties, properties);
        layer = m_device->makeOptionalContentDetails(properties);
    }
    m_markedContent.push_back(layer);
    if (layer) {
        ++m_openLayers;
        m_layerTarget.reset();
    }
}

void CDomDvInstance::endMarkedContent() {
    flushText();
    if (m_markedContent.empty())
        return;
    if (m_markedContent.back()) {
        --m_openLayers;
        m_layerTarget.reset();
    }
    m_markedContent.pop_back();
}

IDOMNode& CDomDvInstance::getTarget() {
    flushText();
    IDOMNode& level = m_states.back()->getTarget();
    if (!m_openLayers)
        return level;
    if (m_layerTarget && m_layerParent == &level && m_layerGroup == level.lastChild())
        return *m_layerTarget;
    m_layerParent = &level;
    m_layerGroup = nullptr;
    shared_ptr<IDOMNode> target(&level);
    for (const shared_ptr<IOptionalContentDetails>& layer : m_markedContent) {
        if (!layer)
            continue;
        const shared_ptr<IDOMGroup> group = IDOMGroup::create(m_factory);
        group->setOptionalContentDetails(layer);
        target->appendChild(group);
        target = group;
        if (!m_layerGroup)
            m_layerGroup = group.get();
    }
    m_layerTarget = target;
    return *m_layerTarget;
}

} // namespace DrunVexa
