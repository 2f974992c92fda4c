#pragma once
#include <atomic>

extern std::atomic<bool> aaFileMasterEe; // in the CE process
