// The factory rows of the small value objects: times and file specifications.
#pragma once

#include "controller/edlclassfactory.h"

namespace DIZ {

std::span<const CClassRow> getValueClasses();

} // namespace DIZ
