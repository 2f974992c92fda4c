// After a read that returned 0: true for a failure, false for the end of the data.
#pragma once
#include "AaFileGz.h"
#include "AaFileXz.h"

bool aaFileGzHasFailed(const SAaFileGzStream* stream);
bool aaFileXzHasFailed(const TAaXzFile* stream);
