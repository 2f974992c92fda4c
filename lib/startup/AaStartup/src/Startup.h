// Shared by the files of the start-up service.
#pragma once
#include "AaFeaturePrint.h"
#include "AaReport.h"
#include "AaStartup.h"

constexpr AaFeaturePrint print{aaRadKey("AaStartup")};

// Makes a non-fatal report.
void aaStartupReport(const char* description, const char* source, i32 line);

// Start-up steps, each in its own file.
void AaStartupSetProcessGid();          // Init/ProcessGroup.cpp
void AaStartupShellEeInit();            // Init/Shell.cpp
void aaStartupInitRadDomains();         // Init/RadDomains.cpp
void AaStartupCeStartupSetQoxVersion(); // Version.cpp
void aaStartupHandleSignalsInCe();      // Shutdown/CeShutdown.cpp
void aaStartupHandleSignalsInEe();      // Shutdown/EeShutdown.cpp
void aaStartupCeIsUp();
void AaStartupEnableEeCleanup();
void AaStartupInitAtEeExit(); // Shutdown/ExitHook.cpp
void aaStartupClosePlugin();  // Utilities.cpp
