// Writes nodes of the page model as the markup of XPS pages.
#pragma once

#include "common/support/xmlwriter.h"
#include "dom/paint/dombrush.h"
#include "dom/geometry/domgeometry.h"
#include "dom/domtypes.h"
#include "transforms/fonts/hiddentext.h"

#include <map>
#include <optional>
#include <set>

namespace DIZ {
class IColorManager;
class IDOMGradientBrush;
class IDOMLinearGradientBrush;
class IDOMRadialGradientBrush;
struct XPSFlavour;
} // namespace DIZ

namespace DrunVexa {

using DIZ::CEDLString;
using DIZ::shared_ptr;

class CXPSOutputLinks;
class CXPSResources;
class IProgressMonitor;
struct CPagePlacement;

// The serializer changes none of the nodes that it writes. What XPS can't express (Type 3 text, soft masks, tiling
// patterns, meshes, spot colours) is an error here, since the output's transforms take that out first. Blend modes are
// ignored.
//
// Containers are walked with a stack of CLevel records instead of by recursion, because a source may nest them very
// deeply.
//
// A pattern that fills paths stands once in the page's resources: a map may have thousands in one hatch.
class CXPSDOMNodeSerializer {
public:
    struct CContext {
        DIZ::IEDLClassFactory* factory;
        shared_ptr<IProgressMonitor> monitor; // It may be null.
        CXPSResources& resources;
        CXPSOutputLinks* links; // It is null for the appearances of annotations, which have no names or links.
    };

    CXPSDOMNodeSerializer(DIZ::CXMLWriter& xml, const CContext& context);
    ~CXPSDOMNodeSerializer();

    // What the page shows waits in the store until its resources are known.
    void serializeFixedPage(DIZ::IDOMFixedPage& page, const CPagePlacement& placement, const DIZ::XPSFlavour& flavour,
                            DIZ::IEDLTempStore& store);
    // Writes an annotation's appearance as a canvas with that transform.
    void serializeAppearance(const DIZ::IDOMNode& content, const DIZ::Matrix& matrix);

private:
    // The state that is handed down the tree.
    struct CState {
        DIZ::Matrix matrix; // It leads to the page's space.
        bool aliased = false;
        bool isRepeated = false; // The page shows the content of a form or brush once more.
        double hairline = 1;     // the thickness of hairlines in units of the page
    };
    // All that a Canvas element says. Every kind of container becomes one or two of them.
    struct CCanvas {
        const DIZ::IDOMNode* node = nullptr; // The canvas takes its name, foreign attributes and bounds from it.
        DIZ::Matrix transform = {};
        shared_ptr<DIZ::IDOMPathGeometry> clip = nullptr;
        float opacity = 1;
        shared_ptr<DIZ::IDOMBrush> mask = nullptr;
    };
    // A container whose children are being written.
    struct CLevel {
        const DIZ::IDOMNode* next;
        CState state;
        int canvases = 0;                    // This many elements are ended after the last child.
        const DIZ::IDOMForm* form = nullptr; // The children belong to this form, if it isn't null.
        bool hasHardRun = false;             // A canvas for paths with aliased edges is open.
    };

    // serializer.cpp writes pages, containers, and what all elements share.
    void declareExtensions(DIZ::IDOMFixedPage& page);
    void serializeNodes(CLevel level);
    std::optional<CState> followEdges(const DIZ::IDOMNode& node, CLevel& level);
    // Writes a mark whole. Of a container it writes the start, and gives what is to follow.
    std::optional<CLevel> startNode(const DIZ::IDOMNode& node, const CState& state);
    std::optional<CLevel> writeNode(const DIZ::IDOMNode& node, CState state);
    void startCanvas(const CCanvas& canvas, CState& state);
    void countNode(bool isRepeated);
    CLevel startFormInstance(const DIZ::IDOMFormInstance& instance, CState state);
    CLevel startCharPathGroup(const DIZ::IDOMCharPathGroup& group, CState state);
    float getGroupOpacity(const DIZ::IDOMTransparencyGroup& group) const;
    void writeIdentity(const DIZ::IDOMNode& node);
    void writeLinkAndLanguage(const shared_ptr<DIZ::IDOMTarget>& target, const DIZ::CEDLWString& language);
    void writeAlternativeText(const DIZ::CEDLWString& name, const DIZ::CEDLWString& helpText);
    void writeOpacity(float opacity);

    // serializemarks.cpp writes paths and text.
    static bool isWritten(const DIZ::IDOMPathNode& path);
    void serializePath(const DIZ::IDOMPathNode& path, CState state);
    void writePen(const DIZ::IDOMPathNode& path, const CState& state);
    void serializeGlyphs(const DIZ::IDOMGlyphs& glyphs, CState state);
    void serializeOutlines(DIZ::IDOMGlyphs& glyphs, CState state);

    // serializebrushes.cpp writes brushes; `state` is the one inside the node that is painted. writeBrushAttribute
    // returns false if the brush is more than a colour, and so needs a property element.
    bool writeBrushAttribute(std::string_view name, const DIZ::IDOMBrush& brush);
    // Returns false if the brush doesn't belong among the page's resources. libgxps 0.3 finds those only for the fills
    // of paths, not for strokes and text.
    bool writeSharedFill(const DIZ::IDOMBrush& brush, const CState& state);
    uint64_t hashVisual(const shared_ptr<DIZ::IDOMNode>& visual);
    // Returns the pattern's key in the page's resources.
    CEDLString definePattern(const DIZ::IDOMVisualBrush& brush, const CState& state);
    void writeBrushProperty(std::string_view name, const shared_ptr<DIZ::IDOMBrush>& brush, const DIZ::IDOMNode& node,
                            const CState& state);
    void serializeBrush(const shared_ptr<DIZ::IDOMBrush>& brush, const DIZ::IDOMNode& node, const CState& state);
    void writeColorAttribute(std::string_view name, const DIZ::IDOMColor& color);
    void writePlainBrush(const char* color);
    void startBrush(std::string_view name, const DIZ::IDOMTransformableBrush& brush);
    void finishGradient(const CEDLString& name, const DIZ::IDOMGradientBrush& brush, float opacityOfStops = 1);
    void serializeLinearGradient(const DIZ::IDOMLinearGradientBrush& brush);
    void serializeRadialGradient(const DIZ::IDOMRadialGradientBrush& brush);
    // libgxps 0.3 draws each radial gradient as a circle. Returns a path that looks the same and is filled with one, or
    // null if the fill is no ellipse or the path has more than a fill.
    shared_ptr<DIZ::IDOMPathNode> makeGradientRound(DIZ::IDOMPathNode& path) const;
    void serializeImageBrush(const DIZ::IDOMImageBrush& brush);
    // The key is empty for a brush that isn't among the resources.
    void serializeVisualBrush(const DIZ::IDOMVisualBrush& brush, CState state, const CEDLString& key);

    DIZ::CXMLWriter& m_xml;
    const CContext m_context;
    const shared_ptr<DIZ::IColorManager> m_colorManager;
    CHiddenText m_hiddenText{m_context.factory};
    CPlacedTexts m_placedTexts;
    std::map<CEDLString, CEDLString> m_extensionPrefixes; // The key is the namespace.
    std::set<const DIZ::IDOMForm*> m_openForms;
    std::set<const DIZ::IDOMNode*> m_writtenContents; // These are the page's forms and the visuals of its brushes.
    // The hashes of what brushes show. The node stays, so that no other gets its address.
    std::map<const DIZ::IDOMNode*, std::pair<shared_ptr<DIZ::IDOMNode>, uint64_t>> m_visuals;
    std::map<uint64_t, CEDLString> m_patterns; // The keys of the page's resources.
    DIZ::IEDLTempStore* m_store = nullptr;     // It is null where there are no resources.
    shared_ptr<DIZ::IOutputStream> m_patternElements;
    bool m_hasHairlines = false; // The pattern that is being written has some.
    uint32_t m_visualDepth = 0;
    DIZ::Rect m_pageArea; // It is empty for the appearances of annotations.
};

} // namespace DrunVexa
