#include "UniqueId.h"
#include "AaAssert.h"
#include "AaProcFile.h"
#include "Print.h"
#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>

namespace AaSysComGw::Common {

UniqueId::UniqueId() : descMax_(getMaxDescAmount())
{
    if (!descMax_)
        AaErrorAssertion("0 != descMax", __FILE_NAME__, __LINE__);
}

UniqueId& UniqueId::getInstance()
{
    static UniqueId instance;
    return instance;
}

int UniqueId::getId()
{
    return descMax_ + 1 + int(given_++ % unsigned(INT_MAX - descMax_));
}

int UniqueId::getMaxDescAmount()
{
    constexpr const char* path = "/proc/sys/fs/file-max";
    constexpr unsigned long long most = 0x40000000; // the file may say 2^63 - 1
    char text[32];
    if (aaReadProcFile(path, text) < 0) {
        print.err("UniqueId::%s(): Failed to open, name=%s, openType=%s, errno=%d (%s)!", __func__, path, "r",
                  errno, strerror(errno));
        return 0;
    }
    const int amount = int(std::min(std::strtoull(text, nullptr, 10), most));
    if (amount)
        print.in(__func__).dbg("Maximum amount of file descriptors is %d.", amount);
    else
        print.err("UniqueId::%s(): Failed to read, name=%s, errno=%d (%s)!", __func__, path, errno,
                  strerror(errno));
    return amount;
}

} // namespace AaSysComGw::Common
