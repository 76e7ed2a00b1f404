/*
 * Presents the engine's transfer functions, undercolour removal and black generation as DOM
 * function objects, and sets them on nodes as properties. The three public methods begin with an
 * update, which compares the procedures of the current graphics state with those kept in the slots
 * and converts the ones that changed. Nodes, the version and the hash therefore reflect the state
 * in force at the call.
 */
#include "drun/domdv/devicefunctions.h"

#include "drun/domdv/domdvdevice.h"

#include "controller/attempt.h"
#include "controller/values/edlhash.h"
#include "controller/losses.h"
#include "dom/nodes/devicefunctions.h"
#include "dom/paint/domfunction.h"
#include "dom/nodes/domnode.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/halftone.h"
#include "rip/pdf/document.h"
#include "controller/values/pvalue.h"

#include <algorithm>

namespace DrunVexa {

using namespace DIZ;

CDeviceFunctions::CDeviceFunctions(rip::rip_context* ctx) : m_context(ctx) {}

// The slots own references, so the context must outlive this object.
CDeviceFunctions::~CDeviceFunctions() {
    for (const CSlot& slot : m_slots)
        rip::ps_unref(m_context, slot.procedure);
}

void CDeviceFunctions::update(CDomDevice& device) {
    const rip::gstate& gs = *m_context->gs;
    const auto [red, green, blue, gray] = rip::halftone_transfers_in_force(gs);
    // The order must match nodekey::deviceFunctions, with the four transfer functions first.
    const rip::ps_value procedures[] = {red, green, blue, gray, gs.undercolor_removal, gs.black_generation};
    for (size_t i = 0; i < m_slots.size(); ++i) {
        CSlot& slot = m_slots[i];
        if (slot.procedure == procedures[i])
            continue;
        // The new procedure is referenced before the old one is released.
        rip::ps_unref(m_context, std::exchange(slot.procedure, rip::ps_ref(procedures[i])));
        // Whatever stops the conversion below, the slot is left without a function, not with that
        // of the old procedure.
        slot.function = nullptr;
        ++m_version;
        // The slot before is already up to date, so one procedure set for several colours is
        // converted once, and its damage reported once.
        if (i > 0 && procedures[i] == procedures[i - 1]) {
            slot.function = m_slots[i - 1].function;
            continue;
        }
        // The engine's own defaults are plain procedures; a document's are { function execfunction }.
        const auto* procedure = rip::ps_is_array(procedures[i]) ? procedures[i].as<rip::ps_array>() : nullptr;
        if (!procedure || procedure->length != 2 || !rip::pdf_dict_of(procedure->items[0]))
            continue;
        // The slot keeps a damaged procedure, so it is neither tried nor reported again until
        // another one takes its place.
        if (!attempt([&] { slot.function = device.getDomFunction(procedures[i]); }))
            reportLoss(
                {"transfer function is damaged and was ignored", "transfer functions are damaged and were ignored"});
    }
}

void CDeviceFunctions::applyTo(IDOMNode& node, CDomDevice& device) {
    update(device);
    const bool transfers = std::any_of(m_slots.begin(), m_slots.begin() + nodekey::transferFunctionCount,
                                       [](const CSlot& slot) { return bool(slot.function); });
    for (size_t i = 0; i < m_slots.size(); ++i) {
        shared_ptr<IDOMFunction> function = m_slots[i].function;
        // Readers stop at the first transfer function that is absent, so all four are there or none.
        if (!function && transfers && i < nodekey::transferFunctionCount) {
            // Two samples, 0 and 255, decode to 0 and 1, so an input of 0.5 comes out as 0.5.
            if (!m_identity) {
                IDOMSampledFunction::Data data;
                data.numInputs = data.numOutputs = 1;
                data.domain = data.range = data.decode = {0, 1};
                data.size = {2};
                data.bitsPerSample = 8;
                data.samples = {0, 255};
                m_identity = IDOMSampledFunction::create(device.getClassFactory(), data);
            }
            function = m_identity;
        }
        if (function)
            node.setProperty(nodekey::deviceFunctions[i], PValue(shared_ptr<IEDLObject>(function)));
    }
}

uint32_t CDeviceFunctions::getVersion(CDomDevice& device) {
    update(device);
    return m_version;
}

void CDeviceFunctions::hash(CDomDevice& device, uint64_t& state) {
    update(device);
    // A slot without a function counts as zero, so its position still enters the hash.
    std::array<uint64_t, std::tuple_size_v<decltype(m_slots)>> functions{};
    for (size_t i = 0; i < m_slots.size(); ++i)
        if (m_slots[i].function)
            m_slots[i].function->hash(functions[i]);
    hashBytes(functions.data(), sizeof functions, state);
}

} // namespace DrunVexa
