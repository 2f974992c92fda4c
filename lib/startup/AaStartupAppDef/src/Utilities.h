#pragma once
#include "AaBase.h"
#include <string>
#include <vector>

// Appends the pieces between the separators; empty ones count.
void tokenize(std::vector<std::string>& pieces, const std::string& text, const std::string& separator);

// An application that the node needs did not come up: reboots the board, or marks a node that shares its
// board.
void resetMcuOrSetNodeStatus(u32 featureId);

void reportStartup(const char* source, i32 line, const char* format, ...) AA_PRINTF(3, 4);
