// The transfer functions, black generation and undercolour removal of the engine's graphics state, as the properties
// that nodes carry them in.
#pragma once

#include "dom/domtypes.h"
#include "rip/kernel/value.h"

#include <array>

namespace DIZ {
class IDOMFunction;
class IDOMNode;
} // namespace DIZ

namespace DrunVexa {

class CDomDevice;

class CDeviceFunctions {
public:
    explicit CDeviceFunctions(rip::rip_context* ctx);
    ~CDeviceFunctions();
    CDeviceFunctions(const CDeviceFunctions&) = delete;
    CDeviceFunctions& operator=(const CDeviceFunctions&) = delete;

    void applyTo(DIZ::IDOMNode& node, CDomDevice& device);
    void hash(CDomDevice& device, uint64_t& state);
    // The answer changes whenever one of the functions does.
    uint32_t getVersion(CDomDevice& device);

private:
    void update(CDomDevice& device);

    // Each is converted once, and shared by the nodes that are painted while it is in force.
    struct CSlot {
        rip::ps_value procedure = rip::ps_no_value;  // The slot holds a reference to it.
        DIZ::shared_ptr<DIZ::IDOMFunction> function; // It is null for the engine's default.
    };
    rip::rip_context* const m_context;
    std::array<CSlot, 6> m_slots; // They lie in the order of nodekey::deviceFunctions.
    DIZ::shared_ptr<DIZ::IDOMFunction> m_identity;
    uint32_t m_version = 0;
};

} // namespace DrunVexa
