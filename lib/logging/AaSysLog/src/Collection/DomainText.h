// Writes the lines of a log domain, for the runtime log and for the log after a reset: first the history,
// then the prints in the storage that are newer than the history. So no print is missing or appears twice.
#pragma once
#include "Files/TextFile.h"
#include "History/Reader.h"
#include "Storage/CSyslogStorage.h"

namespace aaSysLog {

struct WrittenLines {
    u32 prints = 0, bytes = 0;
};
struct DomainTextSummary {
    WrittenLines history, storage;
};
constexpr u64 allLines = ~u64(0);

// Writes the newest whole lines that fit into limit bytes, oldest first. No other thread may use the storage.
DomainTextSummary writeDomainText(TextFile& file, const CSyslogPrint& formatter, CSyslogStorage& storage,
                                  logCompression::HistoryReader& history, u64 limit);

} // namespace aaSysLog
