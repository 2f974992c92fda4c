// Process dumps before a reboot and for a snapshot, if the settings ask for them.
#pragma once
#include <string>

namespace pexo {

void dumpBeforeReboot();
int storeDumps(const std::string& path); // archives all kept dumps and a new one for a snapshot

} // namespace pexo
