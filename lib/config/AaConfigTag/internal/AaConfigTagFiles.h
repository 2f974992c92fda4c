// Tag files for the configuration start-up.
#pragma once

// As AaConfigTagReadFile, for the persistent tag file: it is read under its lock and applied after that,
// because observers may set persistent tags themselves.
void aaConfigTagReadPcfFile(const char* path);
