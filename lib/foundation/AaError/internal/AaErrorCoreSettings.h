// The settings that decide whether a process leaves a core.
#pragma once
#include "AaRadParameters.h"

constexpr char aaErrorTagCoreEnabled[] = "qox.service.aaerror.core.enabled";
constexpr char aaErrorTagCoreSize[] = "qox.service.aaerror.core_size";

constexpr u32 aaErrorRadCoreDump = aaRadKey("AaErrorCoreDump");
constexpr u32 aaErrorRadCoreDumpOamEnabled = aaRadKey("AaErrorCoreDumpOamEnabled");
constexpr u32 aaErrorRadCoreInShutdown = aaRadKey("AaErrorEnableCoreInShutdown");

u32 AaErrorWriteSUIDSafeDumpable();
