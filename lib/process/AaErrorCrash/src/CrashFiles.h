// Core dumps that were written: telling the node about them and offering them as "dumps.tar".
#pragma once
#include "AaErrorParameters.h"
#include "AaFile.h"
#include "AaSysComMsg.h"

constexpr u16 aaErrorCpid = 0x642;
constexpr u16 aaErrorPublisherCpid = 0x65C;
// These hold before the node has its id, too.
constexpr TAaSysComSicad aaErrorAddress = aaSysComAddress(aaErrorCpid, AASYSCOM_NODE_LOCAL);
constexpr TAaSysComSicad aaErrorPublisher = aaSysComAddress(aaErrorPublisherCpid, AASYSCOM_NODE_LOCAL);

static_assert(sizeof(SAaErrorCoreDumpInfo) == 532 && offsetof(SAaErrorCoreDumpInfo, pid) == 260 &&
              offsetof(SAaErrorCoreDumpInfo, path) == 272 && offsetof(SAaErrorCoreDumpInfo, valid) == 528);

u32 AaErrorBuildCoreDumpMsg(const SAaFileDirNode* entry,
                            SAaErrorCoreDumpInfo* info); // 0 when the name was parsed

bool aaErrorIsCrashFile(const char* name);

void AaErrorRegisterWithAaTrbl(SAaErrorParameters* parameters);

u32 AaErrorStartAaErrorMsgRecThread(SAaErrorParameters* parameters);
u32 AaErrorCoreNotifierListenerStart();

void AaErrorPrintConfiguration(SAaErrorParameters* parameters, u32 output); // 1 the shell, 0 the log
