// Names the message ids that the transport wipes and traces don't show.
#pragma once
#include "AaFileFtpClient.h"
#include "AaNetMsg.h"
#include "AaSecretMessages.h"

static_assert(aaIsSecretMessage(AANET_FTP_CFG_ADDUSER_REQ_MSG) &&
              aaIsSecretMessage(AANET_USER_CHANGE_PASSWD_REQ_MSG) &&
              aaIsSecretMessage(AANET_USER_GET_PASSWORD_HASH_RESP_MSG) &&
              aaIsSecretMessage(AAFILE_FTP_REMOTE_CLIENT_OPEN_REQ));
