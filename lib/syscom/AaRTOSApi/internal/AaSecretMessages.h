// Messages that carry a password or its hash. The pool is everybody's, so their bytes are wiped when a buffer
// is released. A trace shows their header only; the recorder leaves them out.
#pragma once
#include "AaBase.h"

constexpr bool aaIsSecretMessage(u16 id)
{
    switch (id) { // AaTrace compares them with the names that their services give them
    case 0x1087:  // a new FTP account
    case 0x10E4:  // a new password
    case 0x134D:  // an FTP session that another node opens
    case 0x1668:  // a password's hash
        return true;
    default:
        return false;
    }
}
