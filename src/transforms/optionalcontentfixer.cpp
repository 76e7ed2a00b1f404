#include "transforms/optionalcontentfixer.h"

#include "controller/edlcache.h"
#include "controller/edlerror.h"
#include "dom/domform.h"
#include "dom/domgeometry.h"
#include "dom/domgroup.h"
#include "dom/domiccprofile.h"
#include "dom/domimage.h"
#include "dom/domimagebrush.h"
#include "dom/dompath.h"
#include "drunvexa/optionalcontent.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// Forms that pages share are fixed once; this many are kept.
constexpr uint64_t mostForms = 200;

class COptionalContentFixerTransform : public IOptionalContentFixerTransform {
public:
    explicit COptionalContentFixerTransform(IEDLClassFactory* factory) : m_factory(factory) {}

    void setEvent(int32_t event) override {
        if (event < 0 || event > 2)
            throwError(errBadArguments);
        m_event = eOptionalContentView + event;
        m_forms.clear();
    }
    void setOptionalContent(const shared_ptr<IOptionalContent>& content) override {
        m_content = content;
        m_forms.clear();
    }

    shared_ptr<IDOMNode> transform(const shared_ptr<IDOMNode>& node, bool& changed, bool editItself,
                                   const CTransformState&) override {
        if (!node)
            throwError(errBadArguments);
        changed = hasLayers(*node);
        if (!changed)
            return node;
        const shared_ptr<IDOMNode> result = editItself ? node : node->cloneTree(m_factory);
        if (!settle(*result)) {
            while (result->hasChildren())
                result->extractChild(nullptr);
        }
        settleBelow(*result);
        return result;
    }

private:
    // A fixed form; null: it has no layers.
    struct CKnownForm {
        bool isKnown = false;
        shared_ptr<IDOMForm> fixed;
    };

    bool isVisible(const IOptionalContentDetails& details) const { return details.isVisible(m_event, m_content); }

    // The node that follows in the order of the page when this one's children are passed over.
    static IDOMNode* getFollowing(IDOMNode* node, const IDOMNode& root) {
        while (node != &root && !node->nextSibling())
            node = node->parentNode();
        return node == &root ? nullptr : node->nextSibling();
    }

    static shared_ptr<IOptionalContentDetails> getImageLayers(const IDOMNode& node) {
        const shared_ptr<IDOMBrush> fill = static_cast<const IDOMPathNode&>(node).getFill();
        if (!fill || (fill->getBrushType() != eImageBrush && fill->getBrushType() != eMaskedBrush))
            return nullptr;
        return static_cast<const IDOMImageBrush&>(*fill).getOptionalContent();
    }

    bool hasLayers(IDOMNode& root) {
        for (IDOMNode* node = &root; node; node = node->firstChild() ? node->firstChild() : getFollowing(node, root)) {
            switch (node->getNodeType()) {
            case eNodeGroup:
                if (static_cast<IDOMGroup&>(*node).getOptionalContentDetails())
                    return true;
                break;
            case eNodeFormInstance:
                if (getFixedForm(static_cast<IDOMFormInstance&>(*node).getForm()))
                    return true;
                break;
            case eNodePath:
                if (getImageLayers(*node))
                    return true;
                break;
            default:
                break;
            }
        }
        return false;
    }

    // Null when it can stay.
    shared_ptr<IDOMForm> getFixedForm(const shared_ptr<IDOMForm>& form) {
        if (!form)
            return nullptr;
        CKnownForm known;
        if (m_forms.contains(form->getUniqueID(), known))
            return known.fixed;
        known.isKnown = true;
        m_forms.insert(form->getUniqueID(), known); // for a form within itself
        if (hasLayers(*form)) {
            known.fixed = dynamicCast<IDOMForm>(form->cloneTree(m_factory));
            settleBelow(*known.fixed);
            m_forms.insert(form->getUniqueID(), known);
        }
        return known.fixed;
    }

    // False: the node isn't seen.
    bool settle(IDOMNode& node) {
        switch (node.getNodeType()) {
        case eNodeGroup: {
            auto& group = static_cast<IDOMGroup&>(node);
            const shared_ptr<IOptionalContentDetails> layers = group.getOptionalContentDetails();
            if (!layers)
                return true;
            group.setOptionalContentDetails(nullptr);
            return isVisible(*layers);
        }
        case eNodeFormInstance: {
            auto& instance = static_cast<IDOMFormInstance&>(node);
            if (const shared_ptr<IDOMForm> fixed = getFixedForm(instance.getForm()))
                instance.setForm(fixed);
            return true;
        }
        case eNodePath: {
            const shared_ptr<IOptionalContentDetails> layers = getImageLayers(node);
            if (!layers)
                return true;
            auto& path = static_cast<IDOMPathNode&>(node);
            if (!isVisible(*layers)) {
                path.setFill(nullptr);
                return bool(path.getStroke());
            }
            shared_ptr<IEDLObject> copy; // brushes are shared
            if (!path.getFill()->clone(copy, m_factory) || !dynamicCast<IDOMImageBrush>(copy))
                throwError(errUndefined);
            const shared_ptr<IDOMImageBrush> brush = dynamicCast<IDOMImageBrush>(copy);
            brush->setOptionalContent(nullptr);
            path.setFill(brush);
            return true;
        }
        default:
            return true;
        }
    }

    void settleBelow(IDOMNode& root) {
        for (IDOMNode* node = root.firstChild(); node;) {
            const bool seen = settle(*node);
            IDOMNode* const next = seen && node->firstChild() ? node->firstChild() : getFollowing(node, root);
            if (!seen)
                node->parentNode()->extractChild(node);
            node = next;
        }
    }

    IEDLClassFactory* const m_factory;
    int32_t m_event = eOptionalContentView;
    shared_ptr<IOptionalContent> m_content;
    CEDLCache<CKnownForm> m_forms{mostForms};
};

} // namespace

shared_ptr<IOptionalContentFixerTransform> IOptionalContentFixerTransform::create(IEDLClassFactory* factory) {
    if (!factory)
        throwError(errBadArguments);
    return new CRCObjectSingle<COptionalContentFixerTransform>(factory);
}

} // namespace DrunVexa
