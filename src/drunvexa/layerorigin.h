// Content may name layers that its document lacks. This tells why, and so whether it is seen.
#pragma once

#include "drunvexa/annotation.h"
#include "drunvexa/optionalcontent.h"

namespace DrunVexa {

class IPage;

// Without a layer that was removed, content is like any other. What was placed in the document without the one that it
// comes from has foreign layers, and is shown as it was there.
enum class eLayerOrigin { document, removed, foreign };
// Takes the layers of the document, or null if it has none.
eLayerOrigin getOriginOf(const IOptionalContentDetails& details, const shared_ptr<IOptionalContent>& document);
// Tells whether the document shows content that has these layers.
bool isShownIn(const shared_ptr<IOptionalContent>& document, const IOptionalContentDetails& details,
               eOptionalContentEvent event);

// Returns the layers of one of the page's annotations, as they are in the document. Foreign ones are as in the document
// that the page was read from. The result is null for an annotation without layers.
shared_ptr<IOptionalContentDetails> getLayersOf(IAnnotation& annotation, IPage& page,
                                                const shared_ptr<IOptionalContent>& document);

} // namespace DrunVexa
