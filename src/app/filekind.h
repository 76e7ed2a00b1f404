// Finds out what a file holds that couldn't be opened as what its name says.
#pragma once

#include <string>

// Returns a line such as "a.pdf begins like a PostScript file: its name should end in .ps or .eps". It is empty if the
// content may well be what the name says.
std::string describeWrongContent(const std::string& path);
