// Thumbnails for a job's pages. The distiller keeps marks and makes no pixels, so a job that wants thumbnails is
// distilled a second time when it has ended, and the pages of that file are drawn.
#pragma once

#include "drun/distillersettings.h"

namespace DrunVexa {

class CDrunVexa;

// The job's stream must be one that can be read again. A job that gives no file has no thumbnails.
ThumbnailSource makeThumbnailSource(const shared_ptr<CDrunVexa>& root, const shared_ptr<DIZ::IInputStream>& job,
                                    DistillerSettings settings);

} // namespace DrunVexa
