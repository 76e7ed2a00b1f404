// What a node says to the output device: transfer functions, undercolour removal, black generation and tolerances.
#include "drun/domadapter/colors.h"

#include "controller/values/pvalue.h"
#include "dom/nodes/devicefunctions.h"
#include "dom/nodes/domnode.h"
#include "dom/paint/domfunction.h"
#include "drun/domadapter/functions.h"
#include "drun/domadapter/transparencycheck.h"
#include "rip/colour/colour.h"

#include <array>
#include <utility>

namespace DIZ::domadapter {
namespace {

using CFunctions = std::array<shared_ptr<IDOMFunction>, std::size(nodekey::deviceFunctions)>;

CFunctions functionsOf(const IDOMNode& node, bool withTransfer) {
    CFunctions functions;
    for (size_t i = 0; i < functions.size(); ++i) {
        const bool transfer = i < nodekey::transferFunctionCount;
        if (transfer && (!withTransfer || (i > 0 && !functions[i - 1])))
            continue;
        if (PValue value; node.getProperty(nodekey::deviceFunctions[i], value))
            functions[i] = dynamicCast<IDOMFunction>(value.getObject());
    }
    return functions;
}

} // namespace

bool CColors::hasDeviceFunctions(const IDOMNode& node) const {
    if (!node.hasProperties() || state().device_flags & dev_no_transfer || m_around.keepsColor ||
        m_around.softMaskDepth > 0)
        return false;
    const auto has = [&node](std::string_view key) {
        PValue value;
        return node.getProperty(key, value);
    };
    const auto& [first, second, third, fourth, removal, generation] = nodekey::deviceFunctions;
    return has(first) || has(removal) || has(generation);
}

void CColors::pushProcedure(const shared_ptr<IDOMFunction>& function) {
    // The engine keeps what it has sampled of a procedure, so each function becomes one procedure for the page.
    auto& [kept, procedure] = m_page.procedures[function.get()];
    if (!kept) {
        procedure = functionProcedure(m_ctx, function);
        kept = function;
    }
    check(ps_push_ref(m_ctx, procedure));
}

bool CColors::takesTransferFunctions(IDOMNode& node) const {
    // Archives and files for print exchange may hold none.
    if (m_page.job_flags & (dom_pdf_a | dom_pdf_x))
        return false;
    // What isn't opaque is printed with the functions of the page. Readers of a written file see to that themselves.
    return m_page.output || !m_page.pageHasTransparency ||
           !(m_around.isInTranslucentGroup || checkNodeForTransparency(m_page.factory, node));
}

CPaintTask CColors::setDeviceFunctions(IDOMNode& node) {
    const CFunctions functions = functionsOf(node, takesTransferFunctions(node));
    const auto& [red, green, blue, gray, removal, generation] = functions;
    if (gray && !(red == green && red == blue && red == gray)) {
        for (size_t i = 0; i < nodekey::transferFunctionCount; ++i)
            pushProcedure(functions[i]);
        co_await engine(ps_exec(m_ctx, "setcolortransfer"_xn));
    } else if (red) {
        pushProcedure(red);
        co_await engine(ps_exec(m_ctx, "settransfer"_xn));
    }
    if (removal) {
        pushProcedure(removal);
        co_await engine(ps_exec(m_ctx, "setundercolorremoval"_xn));
    }
    if (generation) {
        pushProcedure(generation);
        co_await engine(ps_exec(m_ctx, "setblackgeneration"_xn));
    }
    // Colours that are converted by profiles go through the sampled functions, as images do.
    if (!m_page.output)
        co_await engine(image_colour_install(m_ctx, state().colour));
}

// The functions in force are those of a mark. Its mask has none, and the nodes of a pattern's cell bring their own.
CPaintTask CColors::dropDeviceFunctions() {
    const std::pair<ps_value, ps_value> setters[] = {{state().transfer[0], "settransfer"_xn},
                                                     {state().undercolor_removal, "setundercolorremoval"_xn},
                                                     {state().black_generation, "setblackgeneration"_xn}};
    for (const auto& [function, setter] : setters) {
        if (function == ps_no_value)
            continue;
        check(ps_push(m_ctx, ps_null));
        co_await engine(ps_exec(m_ctx, setter));
    }
}

} // namespace DIZ::domadapter
