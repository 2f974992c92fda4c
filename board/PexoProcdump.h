// Process dumps that other events of the board ask for, where the settings want them.
#pragma once
#include <string>

namespace pexo {

void dumpBeforeReboot();
int storeDumps(const std::string& path); // all that are kept, for a snapshot, with one of now

} // namespace pexo
