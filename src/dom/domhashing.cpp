/*
 * Folds the look of a node tree into a 64-bit state. hashNode limits the nesting and keeps a table
 * of finished hashes for its thread; NodeHasher walks the tree with its own stack of levels, where
 * begin folds in a node's values and end closes a level once its children are done. A brush that
 * paints with nodes comes back in through hashNode, and such nested calls share the table when
 * forms count by content and children count too. A failure ends the walk with false, and the state
 * is then of no use.
 */
#include "dom/domhashing.h"

#include "dom/domdepthguard.h"
#include "dom/paint/dombrush.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "dom/resources/domfont.h"
#include "dom/nodes/devicefunctions.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/messages/workscope.h"
#include "controller/values/edlhash.h"
#include "controller/values/pvalue.h"
#include "dom/nodes/contentdetails.h"

#include <algorithm>
#include <optional>
#include <unordered_map>
#include <vector>

namespace DIZ {

void hashMatrix(const Matrix& m, uint64_t& state) { hashBytes(&m, sizeof m, state); }
void hashRect(const Rect& rect, uint64_t& state) { hashBytes(&rect, sizeof rect, state); }

bool hashHashable(IDOMHashable& object, uint64_t& state) {
    uint64_t hash = 0;
    // The object works on a local hash, so a failure here leaves the caller's state as it was.
    if (!object.hash(hash))
        return false;
    hashValue(hash, state);
    return true;
}

void hashVector32(const CEDLVector<uint32_t>& values, uint64_t& state) {
    // The count keeps neighbouring lists apart: {1}, {2, 3} and {1, 2}, {3} would otherwise feed
    // the same values.
    hashValue(uint64_t(values.size()), state);
    for (uint32_t value : values)
        hashValue(value, state);
}

bool IDOMBrush::hashInto(uint64_t& state) { return hashHashable(*this, state); }

namespace {

// Values put together, to be hashed in one go.
class Fields {
public:
    explicit Fields(uint64_t& state) : m_state(state) {}
    // A temporary Fields ends with its full expression, so its bytes reach the state before the
    // next statement hashes anything. A named one would hold them back and change the order.
    ~Fields() { flush(); }
    template<class T> Fields& operator<<(const T& value) {
        // Raw bytes are copied, so the type must allow that. The size limit lets one value fit
        // into the emptied buffer.
        static_assert(std::is_trivially_copyable_v<T> && sizeof(T) <= sizeof(Matrix));
        // With 240 bytes held, a value of 16 would pass the 248, so the 240 are hashed first and
        // the value starts the buffer anew.
        if (m_length + sizeof value > sizeof m_bytes)
            flush();
        std::memcpy(m_bytes + m_length, &value, sizeof value);
        m_length += sizeof value;
        return *this;
    }
    void flush() {
        if (m_length)
            hashBytes(m_bytes, m_length, m_state);
        m_length = 0;
    }

private:
    uint64_t& m_state;
    uint32_t m_length = 0;
    uint8_t m_bytes[248];
};

// The hash is absent until the content has been hashed to its end.
using KnownHashes = std::unordered_map<const IDOMNode*, std::optional<uint64_t>>;

// Hashes one tree for one call of hashNode. The state belongs to the caller, but while a form is
// hashed by its content it holds that form's hash alone, and the outer value waits in the form's
// level.
class NodeHasher {
public:
    NodeHasher(bool formsByContent, bool recurse, KnownHashes& forms, uint64_t& state)
        : m_formsByContent(formsByContent), m_recurse(recurse), m_forms(forms), m_state(state) {}

    // Visits the nodes in document order without recursion, so the depth of the tree costs heap
    // memory and not stack.
    bool run(IDOMNode& root) {
        if (!begin(root))
            return false;
        while (!m_levels.empty()) {
            Level& level = m_levels.back();
            if (IDOMNode* child = level.nextChild) {
                // Step on before begin is called: it may push a level, and the vector may then
                // move and leave this reference dangling.
                level.nextChild = child->nextSibling();
                if (!begin(*child))
                    return false;
                continue;
            }
            // A copy, because pop_back destroys the level that end still needs.
            const Level ended = level;
            m_levels.pop_back();
            if (!end(*ended.node, ended.outerState))
                return false;
        }
        return true;
    }

private:
    struct Level {
        IDOMNode* node;
        IDOMNode* nextChild;
        uint64_t outerState = 0; // Only the level of a form that counts by its content has one.
    };

    void tag(std::string_view text) { hashBytes(text.data(), uint32_t(text.size()), m_state); }

    // The node's own values. Its children and end follow through m_levels, unless it is a leaf.
    bool begin(IDOMNode& node) {
        DrunVexa::throwIfWorkIsSpent(); // Each path may have a million points.
        // Complete or not, a node looks the same; the next 15 marks can change that.
        hashValue(uint16_t(node.getFlags()->getWord() & 0xfffe), m_state);
        if (node.hasProperties() && !hashLook(node))
            return false;
        bool hashed;
        switch (node.getNodeType()) {
        case eNodePath:
            // Paths and glyphs are leaves here: they write their closing tag themselves and push
            // no level.
            return hashPath(static_cast<IDOMPathNode&>(node));
        case eNodeGlyphs:
            return hashGlyphs(static_cast<IDOMGlyphs&>(node));
        case eNodeForm:
            // beginForm decides for itself whether to push a level. A form that counts by its ID
            // or is already known gets none, so its children aren't visited.
            return beginForm(static_cast<IDOMForm&>(node));
        case eNodeFixedPage:
            hashed = beginPage(static_cast<IDOMFixedPage&>(node));
            break;
        case eNodeGroup:
            hashed = beginGroup(static_cast<IDOMGroup&>(node));
            break;
        case eNodeCharPathGroup:
            hashed = beginCharPathGroup(static_cast<IDOMCharPathGroup&>(node));
            break;
        case eNodeTransparencyGroup:
        case eNodeCanvas:
            hashed = beginTransparencyGroup(static_cast<IDOMTransparencyGroup&>(node));
            break;
        case eNodeFormInstance:
            // The instance's level must lie below the one that beginForm may push, so that the
            // form is finished before end closes the instance. An instance has no children to
            // visit itself.
            m_levels.push_back({&node, nullptr});
            return beginFormInstance(static_cast<IDOMFormInstance&>(node));
        case eNodeVisualRoot:
            tag("VisualRootIn");
            hashed = true;
            break;
        default:
            // A type that isn't handled above makes the whole hash fail, rather than let two
            // different looks share one value.
            return false;
        }
        // Without recurse the level is still pushed, with no child, so that end writes the closing
        // tag.
        if (hashed)
            m_levels.push_back({&node, m_recurse ? node.firstChild() : nullptr});
        return hashed;
    }

    bool end(IDOMNode& node, uint64_t outerState) {
        switch (node.getNodeType()) {
        case eNodeFixedPage:
            tag("FixedPageOut");
            return true;
        case eNodeGroup:
        case eNodeCharPathGroup:
            tag("GroupOut");
            return true;
        case eNodeForm:
            tag("FormOut");
            // Store the form's own hash before the outer state comes back. Later placements fold
            // in this same value, so the first placement and the others add alike.
            m_forms[&node] = m_state;
            hashValue(m_state, outerState);
            m_state = outerState;
            return true;
        case eNodeFormInstance:
            // The mask comes only now, because the placed form is hashed between the instance's
            // begin and its end.
            if (!hashBrush("OpacityMask", static_cast<IDOMFormInstance&>(node).getOpacityMask()))
                return false;
            tag("FormInstanceOut");
            return true;
        case eNodeVisualRoot:
            tag("VisualRootOut");
            return true;
        default:
            // Transparency groups and canvases end here, as begin treats them alike.
            tag("TransGroupOut");
            return true;
        }
    }

    // Some properties change how a node is drawn, such as its transfer functions.
    bool hashLook(const IDOMNode& node) {
        // An absent property adds nothing; a present one adds its key first, so the same function
        // under two keys gives two hashes.
        const auto hashProperty = [&](std::string_view key) {
            PValue value;
            if (!node.getProperty(key, value))
                return true;
            tag(key);
            Fields(m_state) << value.getBool() << value.getInt() << value.getDouble();
            return hashOptional(dynamicCast<IDOMFunction>(value.getObject()), m_state);
        };
        constexpr std::string_view others[] = {"AlphaIsShape", "TextKnockout", "Flatness", "Smoothness"};
        // The keys are asked for in a fixed order, so the order in which the properties were set
        // doesn't matter.
        return std::ranges::all_of(nodekey::deviceFunctions, hashProperty) && std::ranges::all_of(others, hashProperty);
    }

    bool hashBrush(std::string_view name, const shared_ptr<IDOMBrush>& brush) {
        // The name goes in even when there is no brush. A path with only a fill thus differs from
        // one with only a stroke of the same brush.
        tag(name);
        return !brush || brush->hashInto(m_state);
    }
    bool hashGeometry(std::string_view name, const shared_ptr<IDOMPathGeometry>& geometry) {
        tag(name);
        return !geometry || hashHashable(*geometry, m_state);
    }

    bool beginPage(IDOMFixedPage& page) {
        tag("FixedPageIn");
        Fields(m_state) << page.getWidth() << page.getHeight() << page.getContentBox() << page.getBleedBox()
                        << page.getCropBox() << page.getTrimBox();
        shared_ptr<IDOMTransparencyGroup> group = page.getPageGroup();
        if (!group)
            return true;
        // The page group lends only its own values. No level is pushed for it, so its children
        // aren't visited and its closing tag has to be written here.
        bool hashed = beginTransparencyGroup(*group);
        tag("TransGroupOut");
        return hashed;
    }

    bool beginGroup(IDOMGroup& group) {
        tag("GroupIn");
        // A group without such details adds nothing at this place.
        if (shared_ptr<DrunVexa::IOptionalContentDetails> details = group.getOptionalContentDetails())
            hashValue(details->hash(), m_state);
        hashMatrix(group.getRenderTransform(), m_state);
        return hashGeometry("Clip", group.getClip());
    }

    bool beginCharPathGroup(IDOMCharPathGroup& group) {
        hashValue(group.getKind(), m_state);
        const auto hashPart = [this](std::string_view name, const shared_ptr<IDOMNode>& part) {
            tag(name);
            // The parts hang outside the child list, so each is hashed by a nested call, which
            // counts towards the depth limit. Their children count even if this walk doesn't
            // recurse.
            return !part || hashNode(*part, m_formsByContent, true, m_state);
        };
        return hashPart("StrokePath", group.getStrokePath()) && hashPart("Clipped", group.getClippedContent()) &&
               beginGroup(group);
    }

    // Also serves canvases and page groups. The closing tag is left to the caller, or to end.
    bool beginTransparencyGroup(IDOMTransparencyGroup& group) {
        tag("TransGroupIn");
        hashMatrix(group.getRenderTransform(), m_state);
        if (!hashGeometry("Clip", group.getClip()))
            return false;
        Fields(m_state) << group.getOpacity() << group.getBlendMode();
        shared_ptr<IDOMColorSpace> space = group.getColorSpace();
        if (space && !hashHashable(*space, m_state))
            return false;
        Fields(m_state) << group.getIsolated() << group.getKnockout() << group.getRenderingIntent()
                        << group.getBlackPointCompensation();
        return hashBrush("OpacityMask", group.getOpacityMask());
    }

    bool beginForm(IDOMForm& form) {
        tag("FormIn");
        if (!m_formsByContent) {
            hashValue(form.getUniqueID(), m_state);
            return true;
        }
        // The new entry is empty until end fills it. An empty entry that is met again therefore
        // means that this form is still being hashed further down the stack.
        const auto [known, isNew] = m_forms.try_emplace(&form);
        if (!isNew) {
            // For example, form A holds an instance of A: the second visit finds the empty entry
            // and the hash fails, where it would otherwise go round for ever.
            if (!known->second)
                return false; // It places itself.
            hashValue(*known->second, m_state);
            return true;
        }
        Rect bounds;
        // An exception while the bounds are worked out counts as a form that can't be hashed.
        if (!attempt([&] { bounds = form.getBounds(true, true); }))
            return false;
        // The level saves the outer state, and the form starts from 0. Its hash then depends on
        // nothing that was drawn before it and can be used again at another place.
        m_levels.push_back({&form, m_recurse ? form.firstChild() : nullptr, m_state});
        m_state = 0;
        hashMatrix(form.getMatrix(), m_state);
        hashRect(bounds, m_state);
        return true;
    }

    bool beginFormInstance(IDOMFormInstance& instance) {
        tag("FormInstanceIn");
        Fields(m_state) << instance.getRenderTransform() << instance.getOpacity() << instance.getBlendMode();
        // Without recurse the placed form is left out, and only the instance's own values count.
        shared_ptr<IDOMForm> form = m_recurse ? instance.getForm() : nullptr;
        return !form || beginForm(*form);
    }

    bool hashPath(IDOMPathNode& path) {
        tag("PathIn");
        if (!hashGeometry("Clip", path.getClip()))
            return false;
        Fields(m_state) << path.getRenderTransform() << path.getOpacity() << path.getBlendMode() << path.getEdgeMode()
                        << path.getStrokeThickness() << path.getThinStroke() << path.getStrokeMiterLimit()
                        << path.getStrokeMiterStyle() << path.getStrokeDashOffset() << path.getStrokeLineJoin()
                        << path.getStrokeStartLineCap() << path.getStrokeEndLineCap() << path.getStrokeDashCap()
                        << path.getSnapsToDevicePixels() << path.getFillOverprint() << path.getStrokeOverprint()
                        << path.getOverprintMode() << path.getStrokeAdjust() << path.getRenderingIntent()
                        << path.getBlackPointCompensation();
        // A solid stroke adds nothing here.
        if (path.getStrokeDashCount()) {
            CEDLVector<double> dashes = path.getStrokeDashArray();
            hashBytes(dashes.data(), dashes.size() * sizeof(double), m_state);
        }
        if (!hashBrush("Fill", path.getFill()) || !hashBrush("Stroke", path.getStroke()) ||
            !hashBrush("OpacityMask", path.getOpacityMask()) || !hashGeometry("PathData", path.getGeometry()))
            return false;
        tag("PathOut");
        return true;
    }

    bool hashGlyphs(IDOMGlyphs& glyphs) {
        tag("GlyphsIn");
        if (!hashGeometry("Clip", glyphs.getClip()) || !hashHashable(*glyphs.getFont(), m_state))
            return false;
        // Lengths keep the two texts apart.
        CEDLString indices = glyphs.getIndices();
        CEDLWString text = glyphs.getUnicodeString();
        Fields(m_state) << glyphs.getRenderTransform() << glyphs.getOpacity() << glyphs.getBlendMode()
                        << glyphs.getBidiLevel() << glyphs.getFontRenderingEmSize() << glyphs.getFontFaceIndex()
                        << glyphs.getOriginX() << glyphs.getOriginY() << glyphs.isSideways()
                        << glyphs.getStyleSimulations() << glyphs.getOverprint() << glyphs.getOverprintMode()
                        << glyphs.getRenderingIntent() << glyphs.getBlackPointCompensation() << glyphs.getCharPathMode()
                        << glyphs.isInvisible() << indices.size() << text.size();
        hashBytes(indices.data(), uint32_t(indices.size()), m_state);
        // The size counts characters and the hash takes bytes. sizeof doesn't evaluate text[0], so
        // an empty text is no problem.
        hashBytes(text.data(), uint32_t(text.size() * sizeof text[0]), m_state);
        if (!hashBrush("Fill", glyphs.getFill()) || !hashBrush("OpacityMask", glyphs.getOpacityMask()))
            return false;
        tag("GlyphsOut");
        return true;
    }

    const bool m_formsByContent;
    const bool m_recurse;
    // Each form is hashed once, however often it is placed: forms that place forms would take for ever otherwise.
    KnownHashes& m_forms;
    // Refers to the caller's variable, which thus holds the result when run returns.
    uint64_t& m_state;
    // The open nodes from the root down to the current one.
    std::vector<Level> m_levels;
};

} // namespace

bool hashNode(IDOMNode& node, bool formsByContent, bool recurse, uint64_t& state) {
    // Brushes hash their content through here: one that paints with itself, or nests deeper than any sane page, can't
    // be hashed.
    constexpr int maxBrushDepth = 200;
    thread_local int depth = 0;
    // All that the outermost call has hashed. Brushes may share their content, and the forms in it, as pages do.
    thread_local KnownHashes known;
    // Counts before the check, and the destructor takes the count back on each way out, by return
    // or by exception. The 201st nested call is refused.
    const CDOMDepthGuard guard(depth);
    if (depth > maxBrushDepth)
        return false;
    // The keys are bare addresses. Between two outermost calls a node may be edited, or freed and
    // its address used again, so old entries must go.
    if (depth == 1)
        known = {};
    if (!formsByContent || !recurse) {
        KnownHashes forms; // Hashes of a part mustn't pass for those of the whole.
        return NodeHasher(formsByContent, recurse, forms, state).run(node);
    }
    auto content = known.find(&node);
    if (content == known.end()) {
        uint64_t hash = 0;
        // Starts from 0 and not from the caller's state, so that the value can serve wherever the
        // node turns up again.
        if (!NodeHasher(true, true, known, hash).run(node))
            return false;
        // If the node is a form, end has already stored its hash; try_emplace keeps that entry, so
        // this call and later ones fold in the same value.
        content = known.try_emplace(&node, hash).first;
    }
    if (content->second)
        hashValue(*content->second, state);
    // An empty entry is a form whose hashing is still under way: a brush inside it paints with the
    // form itself.
    return content->second.has_value();
}

} // namespace DIZ
