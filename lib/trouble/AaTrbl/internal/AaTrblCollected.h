// Call it in a file's delete callback. Returns false if no collector has fetched the file: keep data that
// exists only once, such as a crash dump, for the next collector.
#pragma once

bool aaTrblIsCollected();
