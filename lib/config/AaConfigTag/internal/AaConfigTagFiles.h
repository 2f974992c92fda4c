// Reads tag files for the start of the configuration service.
#pragma once

// Like AaConfigTagReadFile, for the persistent tag file. The file's lock is released before the tags are set,
// because observers may set persistent tags themselves.
void aaConfigTagReadPcfFile(const char* path);
