#pragma once
#include "Node/Config.h"
#include <string>

// Turns each "runtime_<domain>.bin" of a folder (its name ends with '/'), with its history, into
// "runtime_<domain>.log.xz". The files may be damaged or of another version; what yields no text is set
// aside. What finds no room for its text stays.
void CSysLogRingBufferLinux_HandlePostmortemFiles(const std::string& folder,
                                                  const SAaSysLogConfigParameters& config);
