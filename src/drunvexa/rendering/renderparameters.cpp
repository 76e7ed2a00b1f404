/*
 * Defines how render parameters are made, copied and destroyed; a copy shares its page facts and
 * page work with the source.
 */
#include "drunvexa/renderparameters.h"

#include "dom/paint/domcolorspace.h"
#include "drunvexa/documentobjects.h"

namespace DIZ {

CRenderParameters::CRenderParameters() = default;
CRenderParameters::CRenderParameters(const CRenderParameters&) = default;
CRenderParameters& CRenderParameters::operator=(const CRenderParameters&) = default;
CRenderParameters::~CRenderParameters() = default;

} // namespace DIZ
