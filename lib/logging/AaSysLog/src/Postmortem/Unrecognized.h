// Keeps those files of the last run that a start cannot convert to text: they are moved to a folder of their
// own, zipped and offered to snapshots.
#pragma once
#include "Files/FileSteps.h"

namespace aaSysLog {

constexpr char unrecognizedFolder[] = "/ram/pm_1_aasyslogUnrecognized/",
               unrecognizedZip[] = "pm_1_aasyslogUnrecognized.zip";

void CSysLogRingBufferLinux_InitDirForUnrecognizedFiles(); // once, before the first file is moved
void CSysLogRingBufferLinux_MoveSysLogUnregonizedFile(const ListedFile& file);
void copyAside(const ListedFile& file);                   // for a file that the next start needs
void CSysLogRingBufferLinux_HandleUnrecognizedFilesDir(); // once, after the last

} // namespace aaSysLog
