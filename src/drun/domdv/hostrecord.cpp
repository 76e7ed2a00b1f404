/*
 * Builds and destroys the record here, where the classes that its shared pointers name are
 * complete.
 */
#include "drun/domdv/hostrecord.h"

#include "controller/streams/edlstream.h"
#include "dom/resources/domfont.h"
#include "dom/nodes/dompage.h"

namespace DrunVexa {

CHostRecord::CHostRecord() = default;
CHostRecord::~CHostRecord() = default;

} // namespace DrunVexa
