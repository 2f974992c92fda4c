// Messages that carry a password or its hash. A trace shows their header only; the recorder leaves them out.
#pragma once
#include "AaFileFtpClient.h"
#include "AaNetMsg.h"

namespace aaTrace {

constexpr bool isSecret(u16 id)
{
    return id == AANET_FTP_CFG_ADDUSER_REQ_MSG || id == AANET_USER_CHANGE_PASSWD_REQ_MSG ||
           id == AANET_USER_GET_PASSWORD_HASH_RESP_MSG || id == AAFILE_FTP_REMOTE_CLIENT_OPEN_REQ;
}

} // namespace aaTrace
