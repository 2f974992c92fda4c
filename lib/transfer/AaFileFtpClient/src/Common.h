// Prints of the FTP client. Never print a password.
#pragma once
#include "AaFileFtpClient.h"
#include "AaFileTransfer.h"

namespace ftp {

using Result = EAaFileFtpClientRet;
constexpr AaResultPrint print{{aaRadKey("AaFileFtpClient")}};

const char* aaFileFtpClientRCSymbolic(Result result);
const char* aaFileFtpClientTransferTypeSymbolic(u32 type);
const char* aaFileFtpClientTransferModeSymbolic(u32 mode);
const char* getCurlErrorString(int code);

} // namespace ftp
