#pragma once

// Runs and removes the calling EU's exit handlers, the last installed first.
void runExitHandlers();
