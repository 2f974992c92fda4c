// In the delete callback of a file: false when no collector has it. What exists only once, such as a crash
// dump, stays then for the next one.
#pragma once

bool aaTrblIsCollected();
