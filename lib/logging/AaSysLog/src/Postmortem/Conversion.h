#pragma once
#include "Node/Config.h"
#include <string>

// Converts each "runtime_<domain>.bin" of a folder (its name ends with '/') and its history to
// "runtime_<domain>.log.xz". The files may be damaged or of another version: those without readable text are
// moved to the unrecognized files. If there is no room for the text, the files stay.
void CSysLogRingBufferLinux_HandlePostmortemFiles(const std::string& folder,
                                                  const SAaSysLogConfigParameters& config);
