// Reads and writes the system's zone database, by its own programs. Prints failures.
#pragma once
#include "AaSysTime.h"
#include <optional>
#include <string>

namespace zone {

constexpr char fixedZone[] = "QOXZone";

// Returns whether the name is a zone in the database's folder.
bool isKnown(const std::string& name);
bool AaSysTime_createTimezoneFile(i32 offsetMinutes);
bool AaSysTime_linkTimezoneFile(const char* name); // makes /etc/localtime a link to this zone
// Returns by how many minutes the standard time of /etc/localtime is ahead of UTC. Ignores TZ.
std::optional<i32> standardOffset();

// Returns the changes of this year and the next, as lines of zdump.
std::optional<std::string> listChanges(const char* name, const char* function);
// Returns the last second before the next change, in UTC.
std::optional<SAaTime> nextChange(const std::string& changes);

} // namespace zone
