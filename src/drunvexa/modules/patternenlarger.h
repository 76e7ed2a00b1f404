// Makes the small cells of printers' patterns larger, for those who read a written file.
#pragma once

#include "drunvexa/idrunvexa.h"

namespace DrunVexa {

class ITransform;

// Viewers draw a cell once, in whole pixels, and repeat that picture. The shades of printer jobs, whose cells are eight
// dots wide, come out too dark or too light by it, with bars where the cells meet. So such a cell becomes one that
// shows it many times. Our own engine gives small cells their tone, and is better off without this.
shared_ptr<ITransform> createPatternEnlarger(const shared_ptr<IDrunVexa>& root);

} // namespace DrunVexa
