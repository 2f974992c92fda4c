#pragma once

// Runs and forgets the calling EU's exit handlers, last installed first.
void runExitHandlers();
