// Colours and their spaces as the engine has them, and what else a node says about the way to the device's inks.
#pragma once

#include "dom/domtypes.h"
#include "dom/paint/domcolorspace.h"
#include "drun/domadapter/painterpart.h"

#include <vector>

namespace DIZ {
class CEDLBuffer;
}

namespace DIZ::domadapter {

struct CDictBuilder;

// These are the colour settings of a node.
struct CColorManagement {
    eRenderingIntent intent = eIntentNone;
    eBlackPointCompensation blackPointCompensation = eBPCNone;
    bool asText = false;
};
CColorManagement colorManagementOf(const IDOMPathNode& path);

class CColors : CPainterPart {
public:
    CColors(rip_context* ctx, CPageContext& page);

    CPaintTask setColor(const shared_ptr<IDOMColor>& color, const CColorManagement& management);
    // Sets the intent of a node, or else of the space that it paints with.
    void setRenderingIntent(const CColorManagement& management, const IDOMColorSpace* space);
    CPaintTask setOverprint(bool on, bool mode);

    // ----- colour spaces (colorspaces.cpp), kept for the page
    // Returns null until makeColorSpace has made the space.
    const CEngineColorSpace* findColorSpace(const shared_ptr<IDOMColorSpace>& space);
    CPaintTask makeColorSpace(shared_ptr<IDOMColorSpace> space);
    // Makes the space the current one, for groups and masks.
    CPaintTask setColorSpace(const shared_ptr<IDOMColorSpace>& space);
    // Returns the space that the group names, or null. If colours can't be converted to that, it is the standard space
    // with as many components.
    shared_ptr<IDOMColorSpace> getBlendingSpace(const IDOMTransparencyGroup& group) const;
    // Returns a colour's values as the engine wants them.
    std::vector<float> componentsOf(const IDOMColor& color, const IDOMColorSpace& space) const;
    // Returns the space whose own ranges values are scaled from (see functions.h). It is null in PDF jobs, because PDF
    // has those ranges.
    const IDOMColorSpace* scaledSpace(const IDOMColorSpace* space) const {
        return m_page.writesPDF() ? nullptr : space;
    }

    // ----- transfer functions and their kin, on a path or a run of glyphs (devicefunctions.cpp)
    bool hasDeviceFunctions(const IDOMNode& node) const;
    CPaintTask setDeviceFunctions(IDOMNode& node); // It needs a gsave around it.
    CPaintTask dropDeviceFunctions();

private:
    shared_ptr<IDOMColor> keepBlack(const shared_ptr<IDOMColor>& color, const CColorManagement& management) const;

    bool wantsAbsoluteColors() const;
    uint64_t keyOfSpace(IDOMColorSpace& space) const;
    CPaintTask makeIndexedSpace(const IDOMColorSpaceIndexed& space, CEngineColorSpace& made);
    CPaintTask makeDeviceNSpace(const IDOMColorSpaceDeviceN& space, CEngineColorSpace& made);
    CPaintTask makeLabSpace(const IDOMColorSpaceLAB& space, CEngineColorSpace& made);
    void makeICCSpace(const shared_ptr<IDOMColorSpace>& space, CEngineColorSpace& made);
    // It is in outputspaces.cpp.
    CPaintTask makeCIEBasedSpace(shared_ptr<IDOMColorSpace> space, CEngineColorSpace& made);
    // Releases the spaces made so far when the tables of their profiles and this one would take too much memory.
    void makeRoomForTable(IDOMColorSpace& space, uint64_t bytes);
    // Introduces a profile to the devices and returns its index, or -1. The index also goes into the dictionary of its
    // space.
    int32_t registerProfile(CEDLBuffer& profile, uint8_t components, CDictBuilder& entries);
    bool isDeviceSpaceInDisguise(const shared_ptr<IDOMColorSpace>& space) const;

    bool takesTransferFunctions(IDOMNode& node) const;
    void pushProcedure(const shared_ptr<IDOMFunction>& function);

    const eBlackPointCompensation m_defaultCompensation;
};

// Releases the engine's colour spaces. Those that marks, patterns or other spaces use live on with these.
void releaseColorSpaces(rip_context* ctx);

} // namespace DIZ::domadapter
