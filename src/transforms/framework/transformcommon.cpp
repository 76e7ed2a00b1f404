// The entries of the walk, and its cache. The hooks are in nodehooks.cpp and brushhooks.cpp.
#include "transforms/framework/transformcommon.h"

#include "transforms/pageedit.h"
#include "transforms/framework/transformcache.h"

#include "controller/edlerror.h"
#include "controller/messages/workscope.h"
#include "controller/values/edlhash.h"
#include "dom/nodes/domcanvas.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/domclone.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domfonttype3.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/paint/domgradient.h"
#include "dom/resources/domimage.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domroots.h"
#include "dom/paint/domshading.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"
#include "drunvexa/annotation.h"
#include "drunvexa/idrunvexa.h"
#include "drunvexa/page.h"
#include "controller/messages/progressmonitor.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// What cached objects are taken to hold on to. The samples of images and the programs of fonts lie in files.
constexpr uint64_t nodeBytes = 400, brushBytes = 1024, resourceBytes = 16 * 1024;

// The callback counts each node and returns true each time, which keeps the walk going through the
// whole tree.
uint64_t countNodes(IDOMNode& tree) {
    uint64_t nodes = 0;
    tree.walkTree([&nodes](const shared_ptr<IDOMNode>&) { return ++nodes > 0; }, false, false);
    return nodes;
}

// The overloads give cached() a size for each kind of object it keeps. A tree of 5 nodes is taken
// as 5 * 400 = 2000 bytes, while a brush or an image has a fixed size.
uint64_t estimateBytes(IDOMNode& tree) { return countNodes(tree) * nodeBytes; }
uint64_t estimateBytes(IDOMBrush&) { return brushBytes; }
uint64_t estimateBytes(IDOMImage&) { return resourceBytes; }

// The kind goes into the hash first and keeps different sorts of identity apart. A form whose ID
// is 7 and an image whose content hashes to 7 thus get different keys.
template<class T> uint64_t makeKey(std::string_view kind, const T& identity) {
    uint64_t key = 0;
    hashBytes(kind.data(), uint32_t(kind.size()), key);
    hashValue(identity, key);
    return key;
}

// Solid brushes take less time than a look-up. Image brushes are seldom shared, but their images are cached.
bool isWorthCaching(eBrushType type) {
    return type != eSolidColorBrush && type != eNullBrush && type != eImageBrush && type != eMaskedBrush;
}

} // namespace

// An address identifies an object only as long as the object lives. With fromAddress set, cached()
// therefore keeps the object in the entry. A key made from an ID or from content needs no such
// hold.
struct CTransformCommon::CCacheKey {
    uint64_t value;
    bool fromAddress;

    static CCacheKey ofAddress(const IRCObject* object) { return {makeKey("Address", object), true}; }
};

CTransformCommon::CTransformCommon(Ref<IDrunVexa> root, Ref<IAbort> abort, const CTransformOptions& options)
    : m_root(root), m_factory(root.get()), m_monitor(IProgressMonitor::create(abort)), m_options(options),
      m_cache(std::make_unique<CTransformCache>()) {
    if (!root)
        throwError(errBadArguments);
}

// This stands here because deleting the cache through its unique_ptr needs the complete
// CTransformCache.
CTransformCommon::~CTransformCommon() = default;

// ----- progress

void CTransformCommon::setProgressMonitor(Ref<IProgressMonitor> monitor) {
    // A fresh monitor without an abort takes the place of null, because checkAbort and tick use
    // m_monitor without testing it.
    m_monitor = monitor ? monitor : IProgressMonitor::create(nullptr);
}

// The operations call this on entry, so an abort takes effect at the next node, brush, colour,
// image or font and not in the middle of a hook. It also throws when the work allowed from outside
// is spent.
void CTransformCommon::checkAbort() const {
    if (m_monitor->getAbort() && m_monitor->getAbort()->isAborted())
        throwError(errAborted);
    throwIfWorkIsSpent();
}

// transform calls this once a node is done, so children are reported before their parent, and a
// page after all that is on it.
void CTransformCommon::tick(eDOMNodeType type) const {
    IProgressTick* const progress = m_monitor->getProgressTick().get();
    if (progress && type == eNodeFixedPage)
        progress->pageTransformed();
    else if (progress)
        progress->nodeTransformed();
}

// ----- the cache

void CTransformCommon::flushCache() { m_cache->clear(); }

// The tracking options are the same ones that forNode gets, so the key follows what the walk keeps
// track of.
void CTransformCommon::hashState(uint64_t& key, const State& state) { state.hash(m_options.tracking, key); }

// A transform whose result depends on the state needs stateInCacheKey. Without it, what was made
// for one place is given out for the same object in every other place.
uint64_t CTransformCommon::finishKey(uint64_t key, const State& state) {
    if (m_options.stateInCacheKey)
        hashState(key, state);
    return key;
}

// Returns the known result or makes and stores it. An unchanged result is stored as a flag, so a
// later caller gets back its own object, and a stored null means that nothing is painted. The
// cache isn't locked while make runs, so make can come back here for nested content, and two
// threads may both make the same result. If make throws, nothing is stored.
template<class T, class Make>
shared_ptr<T> CTransformCommon::cached(Ref<T> object, const CCacheKey& key, const State& state, Make&& make) {
    if (!m_options.caching)
        return make();
    const uint64_t fullKey = finishKey(key.value, state);
    if (CTransformCache::CResult known; m_cache->find(fullKey, known))
        return known.unchanged ? object : shared_ptr<T>(static_cast<T*>(known.object.get()));

    shared_ptr<T> result = make();
    const bool unchanged = result == object;
    CTransformCache::CKeeping keeping;
    // Only what the entry itself keeps alive is counted. A brush known by its address counts 1024
    // bytes, and 2048 if it has changed, since the entry then holds the old and the new one. A
    // form known by its ID counts nothing when it is unchanged.
    if (key.fromAddress) {
        keeping.source = object;
        keeping.bytes = estimateBytes(*object);
    }
    if (result && !unchanged)
        keeping.bytes += estimateBytes(*result);
    m_cache->insert(fullKey, {unchanged, unchanged ? nullptr : result}, keeping);
    return result;
}

// ----- nodes

CTransformCommon::Node CTransformCommon::transform(Ref<IDOMNode> node, bool& changed, bool descend,
                                                   const State& state) {
    checkAbort();
    if (!node)
        throwError(errBadArguments);
    // Only the outermost call of a walk comes without a budget. It puts one on its stack and
    // starts again with it, and the states further down carry the pointer, so all nested forms and
    // patterns draw on the same amount. The pointer is valid only until this call returns.
    if (!state.budget) {
        platform::work_budget budget;
        State outermost = state;
        outermost.budget = &budget;
        // A transform that overrides this has seen the node already.
        return CTransformCommon::transform(node, changed, descend, outermost);
    }
    // A form gives another result in each place where the walk tracks the matrix. So a few kilobytes of forms that show
    // each other can stand for billions of nodes.
    if (!state.budget->spend(platform::work_budget::per_mark))
        throwError(errTooMuchWork, "forms or patterns show each other too often");
    constexpr uint64_t perNode = 300;
    platform::work_scope::count(perNode); // The page has this budget for all of its transforms.
    changed = false;
    const eDOMNodeType type = node->getNodeType();
    Node result = transformByType(node, changed, descend, state.forNode(*node, m_options.tracking));
    // A hook that returns another node or null may leave the flag alone, so the replacement itself
    // counts as a change.
    changed = changed || result != node;
    // The cache measures the age of its entries in pages, so it has to hear of each page that is
    // done.
    if (type == eNodeFixedPage)
        m_cache->pageDone();
    tick(type);
    return result;
}

// Only the hooks of nodes that can have children to walk get descend. A node of a type not listed
// here comes back unchanged, and its children aren't visited.
CTransformCommon::Node CTransformCommon::transformByType(Ref<IDOMNode> node, bool& changed, bool descend,
                                                         const State& state) {
    switch (node->getNodeType()) {
    case eNodePath:
        return transformPathNode(staticCast<IDOMPathNode>(node), changed, state);
    case eNodeGlyphs:
        return transformGlyphs(staticCast<IDOMGlyphs>(node), changed, state);
    case eNodeGroup:
        return transformGroup(staticCast<IDOMGroup>(node), changed, descend, state);
    case eNodeCharPathGroup:
        return transformCharPathGroup(staticCast<IDOMCharPathGroup>(node), changed, descend, state);
    case eNodeTransparencyGroup:
        return transformTransparencyGroup(staticCast<IDOMTransparencyGroup>(node), changed, descend, state);
    case eNodeCanvas:
        return transformCanvas(staticCast<IDOMCanvas>(node), changed, descend, state);
    case eNodeFixedPage:
        return transformFixedPage(staticCast<IDOMFixedPage>(node), changed, descend, state);
    case eNodeGlyph:
        return transformGlyph(staticCast<IDOMGlyph>(node), changed, descend, state);
    case eNodeVisualRoot:
        return transformVisualRoot(staticCast<IDOMVisualRoot>(node), changed, descend, state);
    case eNodeAnnotationAppearance:
        return transformAnnotationAppearance(staticCast<IDOMAnnotationAppearance>(node), changed, state);
    case eNodeForm:
        return transformForm(staticCast<IDOMForm>(node), changed, descend, state);
    case eNodeFormInstance:
        return transformFormInstance(staticCast<IDOMFormInstance>(node), changed, state);
    default:
        return node;
    }
}

// Both neighbours are read before the child is transformed, because the child may leave the tree.
// With the children A, B and C, where B turns into X, X goes in after A and the walk goes on with
// C, so X isn't transformed a second time. If B turns into null, it is only taken out.
void CTransformCommon::transformChildren(IDOMNode& parent, bool& changed, const State& state) {
    for (Node child = parent.getFirstChild(); child;) {
        Node next = child->getNextSibling();
        IDOMNode* const previous = child->previousSibling();
        // transform resets the flag that it is given, so each child needs its own.
        bool childChanged = false;
        const Node result = transform(child, childChanged, true, state);
        if (result != child) {
            // A hook may have moved the child into the node that takes its place.
            if (child->parentNode() == &parent)
                parent.extractChild(child);
            if (result)
                parent.insertChild(previous, result, false);
            childChanged = true;
        }
        changed = changed || childChanged;
        child = std::move(next);
    }
}

// Works on a copy, so that content shared with other places stays as it is. A read-only transform
// changes nothing and can walk the content itself. If nothing has changed, the copy is thrown away
// and the original pointer returned, which callers rely on when they compare the two.
CTransformCommon::Node CTransformCommon::transformCopy(Ref<IDOMNode> content, const State& state) {
    const Node copy = m_options.readOnly ? content : content->cloneTree(m_factory);
    bool changed = false;
    Node result = transform(copy, changed, true, state);
    return changed || result != copy ? result : content;
}

// The result may be handed out again for the same content, so a caller must not edit it.
CTransformCommon::Node CTransformCommon::transformShared(Ref<IDOMNode> content, const State& state) {
    return cached(content, CCacheKey::ofAddress(content.get()), state, [&] { return transformCopy(content, state); });
}

// Charges the walk's budget for every node of a copy that stays in the result, so a copy of 10
// nodes costs ten times per_kept_mark. Outside a walk there is no budget, and nothing is charged.
void CTransformCommon::countCopy(IDOMNode& copy, const State& state) {
    if (state.budget && !state.budget->spend(countNodes(copy) * platform::work_budget::per_kept_mark))
        throwError(errTooMuchWork, "letters or patterns are shown too often");
}

// The test for a form within itself sits inside the make function and still catches every loop. An
// entry is stored only once its form is done, so when A shows B and B shows A, the second A isn't
// found in the cache, comes to isWithin and throws.
shared_ptr<IDOMForm> CTransformCommon::transformSharedForm(Ref<IDOMForm> form, const State& state) {
    // The key isn't the form's hash, because that leaves out links, marks and user data.
    return cached(form, {makeKey("FormById", form->getUniqueID()), false}, state, [&] {
        if (state.isWithin(form.get()))
            throwError(errNode, "A form places itself");
        const State::CEnclosing enclosing{form.get(), state.enclosing};
        State inside = state;
        inside.enclosing = &enclosing;
        const Node result = transformCopy(form, inside);
        // A hook may put any node in place of the form, but the callers can only use a form or
        // null.
        if (result && result->getNodeType() != eNodeForm)
            throwError(errUndefined);
        return staticCast<IDOMForm>(result);
    });
}

// hasWork is asked before the editable copy is made, so a page without work for this transform
// isn't copied. The content is set only after a change, which keeps an untouched page from
// counting as edited. Annotations are gone through on their own, whatever hasWork says about the
// content.
void CTransformCommon::applyToPage(CPageEdit& edit, bool content, bool annotations) {
    checkAbort();
    if (content && hasWork(*edit.getContent())) {
        const Node page = m_options.readOnly ? edit.getContent() : edit.getEditableContent(m_factory);
        bool changed = false;
        const Node result = transform(page, changed, true, State());
        if (changed || result != page)
            edit.setContent(result);
    }
    if (annotations)
        for (const shared_ptr<IAnnotation>& annotation : edit.getPage().getAnnotations())
            transformAnnotation(annotation);
}

// ----- colours and images

shared_ptr<IDOMColorSpace> CTransformCommon::transformColorSpace(Ref<IDOMColorSpace> space, const State&) {
    checkAbort();
    if (!space)
        throwError(errBadArguments);
    return space;
}

shared_ptr<IDOMColor> CTransformCommon::transformColor(Ref<IDOMColor> color, const State& state) {
    checkAbort();
    if (!color)
        throwError(errBadArguments);
    if (!m_options.colors)
        return color;
    const shared_ptr<IDOMColorSpace> space = color->getColorSpace();
    const shared_ptr<IDOMColorSpace> newSpace = transformColorSpace(space, state);
    // A colour whose space vanishes paints nothing, and the caller gets null for it.
    if (!newSpace)
        return nullptr;
    if (newSpace == space)
        return color;
    // The colour may be shared, so a copy is changed. If both spaces have three components, only
    // the space is exchanged. If the new one has four, the values don't fit it and are converted,
    // with the rendering intent and black point compensation of the state.
    shared_ptr<IDOMColor> copy = cloneObject(*color, m_factory);
    if (newSpace->getNumComponents() == space->getNumComponents())
        copy->setColorSpace(newSpace, false);
    else
        copy->convertToColorSpace(newSpace, state.getRenderingIntent(*space), state.blackPointCompensation, m_factory);
    return copy;
}

shared_ptr<IDOMImage> CTransformCommon::transform(Ref<IDOMImage> image, const State& state) {
    checkAbort();
    if (!image)
        throwError(errBadArguments);
    if (!isDispatched(eImageBrush))
        return image;
    // The hash of an image reads all of its data, which a walk that only looks would rather not.
    uint64_t content = 0;
    // An image that can't give a hash has no key and is transformed each time. Otherwise the key
    // is made from the content, so two image objects with the same data share one result.
    if (!m_options.caching || m_options.readOnly || !image->hash(content))
        return transformImage(image, state);
    return cached(image, {makeKey("Image", content), false}, state, [&] { return transformImage(image, state); });
}

// ----- brushes

bool CTransformCommon::isDispatched(eBrushType type) const {
    // A type that gets false here comes back from transformBrush at once, without a look at the
    // cache. The types under default, such as tiling patterns and soft masks, go to their hooks
    // whatever the options are.
    switch (type) {
    case eSolidColorBrush:
    case eLinearGradientBrush:
    case eRadialGradientBrush:
        return m_options.colors;
    case eImageBrush:
        return m_options.colors || m_options.images;
    case eShadingPatternType1Brush:
    case eShadingPatternType2Brush:
    case eShadingPatternType3Brush:
    case eShadingPatternType4567Brush:
        return m_options.colors || m_options.shadings;
    default:
        return true;
    }
}

CTransformCommon::Brush CTransformCommon::transformBrush(Ref<IDOMBrush> brush, eBrushUse use, const State& state) {
    checkAbort();
    if (!brush)
        throwError(errBadArguments);
    const eBrushType type = brush->getBrushType();
    if (!isDispatched(type))
        return brush;
    // The use reaches the hooks and the cache key only through this state, so the key has to be
    // made from it and not from the state of the node.
    const State inside = state.forBrush(*brush, use);
    if (!isWorthCaching(type))
        return transformByType(brush, inside);
    return cached(brush, CCacheKey::ofAddress(brush.get()), inside, [&] { return transformByType(brush, inside); });
}

CTransformCommon::Brush CTransformCommon::transformByType(Ref<IDOMBrush> brush, const State& state) {
    switch (brush->getBrushType()) {
    case eSolidColorBrush:
        return transformSolidColorBrush(staticCast<IDOMSolidColorBrush>(brush), state);
    case eLinearGradientBrush:
        return transformLinearGradientBrush(staticCast<IDOMLinearGradientBrush>(brush), state);
    case eRadialGradientBrush:
        return transformRadialGradientBrush(staticCast<IDOMRadialGradientBrush>(brush), state);
    case eImageBrush:
        return transformImageBrush(staticCast<IDOMImageBrush>(brush), state);
    case eMaskedBrush:
        return transformMaskedBrush(staticCast<IDOMMaskedBrush>(brush), state);
    case eVisualBrush:
        return transformVisualBrush(staticCast<IDOMVisualBrush>(brush), state);
    case eSoftMaskBrush:
        return transformSoftMaskBrush(staticCast<IDOMSoftMaskBrush>(brush), state);
    case eTilingPatternBrush:
        return transformTilingPatternBrush(staticCast<IDOMTilingPatternBrush>(brush), state);
    case eShadingPatternType1Brush:
    case eShadingPatternType2Brush:
    case eShadingPatternType3Brush:
    case eShadingPatternType4567Brush:
        return transformShadingPatternBrush(staticCast<IDOMShadingPatternBrush>(brush), state);
    case eNullBrush:
        return transformNullBrush(staticCast<IDOMNullBrush>(brush), state);
    }
    return brush;
}

// ----- fonts

CTransformCommon::Font CTransformCommon::transformFont(Ref<IDOMFont> font, uint32_t& faceIndex, const State& state) {
    checkAbort();
    if (!font)
        throwError(errBadArguments);
    const bool isType3 = font->getFontType() == eFontType3;
    // A Type 3 glyph may show text in its own font.
    if (isType3 ? !m_options.type3Fonts || state.isWithin(font.get()) : !m_options.openTypeFonts)
        return font;
    // For an OpenType font, the hook may change faceIndex through the reference. The key must
    // therefore take in the old index before this runs, and the entry stores the new one
    // afterwards.
    const auto make = [&] {
        return isType3 ? transformType3Font(staticCast<IDOMType3Font>(font), state)
                       : transformOpenTypeFont(staticCast<IDOMFontOpenType>(font), faceIndex, state);
    };
    uint64_t key = 0;
    if (!m_options.caching || !font->hash(key))
        return make();
    key = makeKey("Font", key);
    hashValue(faceIndex, key);
    if (isType3) {
        // Its hash is its identity, and it gains glyphs from page to page.
        hashValue(static_cast<IDOMType3Font&>(*font).getGlyphCount(), key);
        // Only a Type 3 font has the state in its key, if the options ask for it. An OpenType font
        // has one result for each face, wherever and at whatever size it is shown.
        key = finishKey(key, state);
    }
    // cached() can't be used here, because a hit has to give back the face index along with the
    // font.
    if (CTransformCache::CResult known; m_cache->find(key, known)) {
        faceIndex = known.faceIndex;
        return known.unchanged ? font : staticCast<IDOMFont>(known.object);
    }
    Font result = make();
    const bool unchanged = result == font;
    // An output embeds each font object that it meets, so a font must give the same one on every page.
    m_cache->insert(key, {unchanged, unchanged ? nullptr : result, faceIndex},
                    {nullptr, unchanged ? 0 : resourceBytes, !isType3});
    return result;
}

} // namespace DrunVexa
