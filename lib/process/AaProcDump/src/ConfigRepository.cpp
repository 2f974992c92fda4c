#include "AaFormat.h"
#include "AaGuards.h"
#include "Config.h"

namespace aaprocdump {

ConfigRepository::~ConfigRepository()
{
    if (!handle_)
        return;
    const AaCancelGuard cancel;
    print.err("%s(): Configuration from pexo has not been closed! Trying to set initial values and close.",
              __func__);
    current_ = initial_;
    flush();
}

bool ConfigRepository::retrieve()
{
    if (const u32 result = AaPEXO_procdump_conf_open(&handle_)) {
        print.err("%s(): Retrieving configuration from VYR pexo_procdump failed (retVal = %u)!", __func__,
                  result);
        return false;
    }
    bool isWhole = true;
    for (int i = 0; i < settingCount; ++i)
        if (const u32 result = settings[i].get(handle_, &initial_[i])) {
            print.err("%s(): Problem with reading '%s' value from pexo_procdump (retVal = %u)!", __func__,
                      settings[i].name, result);
            isWhole = false;
        }
    current_ = initial_;
    if (isWhole)
        print.dbg("%s(): Configuration from VYR has been read correctly", __func__);
    else
        submitConfigToPEXO(); // unchanged, because flush() would store zeros for unreadable values
    return isWhole;
}

bool ConfigRepository::flush()
{
    bool isWhole = true;
    for (int i = 0; i < settingCount; ++i)
        if (const size_t result = settings[i].set(handle_, current_[i])) {
            print.err("%s(): Problem with setting '%s' to '%zu' in pexo_procdump (retVal = %zu)!", __func__,
                      settings[i].name, size_t(current_[i]), result);
            isWhole = false;
        }
    return isWhole && submitConfigToPEXO();
}

bool ConfigRepository::submitConfigToPEXO()
{
    const u32 result = AaPEXO_procdump_conf_setAndClose(&handle_);
    handle_ = 0;
    if (result) {
        print.err("%s(): Flushing configuration to VYR pexo_procdump failed (retVal = %u)!", __func__,
                  result);
        return false;
    }
    printConfig();
    print.dbg("%s(): Configuration has been flushed to VYR correctly", __func__);
    return true;
}

void ConfigRepository::printConfig() const
{
    std::string changed, same;
    for (int i = 0; i < settingCount; ++i)
        if (current_[i] != initial_[i])
            changed += aaFormat(" (%s:%u->%u)", settings[i].name, initial_[i], current_[i]);
        else
            same += aaFormat(" (%s:%u)", settings[i].name, current_[i]);
    print.inf("%s(): AaProcDump config:%s", __func__, (changed + same).c_str());
}

} // namespace aaprocdump
