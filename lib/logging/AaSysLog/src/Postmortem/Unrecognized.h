// What a start finds of the last run and cannot make text of is not deleted unseen: it is set aside, zipped
// and offered to snapshots.
#pragma once
#include "Files/FileSteps.h"

namespace aaSysLog {

constexpr char unrecognizedFolder[] = "/ram/pm_1_aasyslogUnrecognized/",
               unrecognizedZip[] = "pm_1_aasyslogUnrecognized.zip";

void CSysLogRingBufferLinux_InitDirForUnrecognizedFiles(); // once, before the first file is moved
void CSysLogRingBufferLinux_MoveSysLogUnregonizedFile(const ListedFile& file);
void copyAside(const ListedFile& file); // of a file that the next start needs
void CSysLogRingBufferLinux_HandleUnrecognizedFilesDir(); // once, after the last

} // namespace aaSysLog
