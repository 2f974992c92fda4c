#pragma once
#include "AaBase.h"
#include <string>
#include <vector>

// Appends the pieces of the text between the separators, including empty ones.
void tokenize(std::vector<std::string>& pieces, const std::string& text, const std::string& separator);

// Called when an application was not ready in time. Reboots the board after 30 s. If the node shares its
// board, only marks the node as unhealthy.
void resetMcuOrSetNodeStatus(u32 featureId);

void reportStartup(const char* source, i32 line, const char* format, ...) AA_PRINTF(3, 4);
