// What users are told when a job's own fonts are damaged. Both PCL languages go on without them.
#pragma once

#include "controller/losses.h"

namespace DrunVexa {

inline constexpr DIZ::CLossKind lostSoftFont{"downloaded font is damaged; another is used in its place",
                                             "downloaded fonts are damaged; others are used in their place"};
inline constexpr DIZ::CLossKind lostSoftCharacter{"downloaded character is damaged and was left out",
                                                  "downloaded characters are damaged and were left out"};

} // namespace DrunVexa
