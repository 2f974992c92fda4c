// The system's zone database, and the programs that write and read it. Failures are printed.
#pragma once
#include "AaSysTime.h"
#include <optional>
#include <string>

namespace zone {

constexpr char fixedZone[] = "QOXZone";

// Whether it names one, and can name nothing outside of the database's folder.
bool isKnown(const std::string& name);
bool compileFixedZone(i32 offsetMinutes);
bool makeLocal(const char* name); // points /etc/localtime at it
// Minutes that the standard time of /etc/localtime is ahead of UTC, whatever TZ says.
std::optional<i32> standardOffset();

// The changes of this year and the next, as lines of zdump.
std::optional<std::string> listChanges(const char* name, const char* function);
// The last second before the next one, in UTC.
std::optional<SAaTime> nextChange(const std::string& changes);

} // namespace zone
