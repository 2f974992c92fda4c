#include "Configuration.h"
#include "AaFormat.h"
#include "AaNativePath.h"
#include "AaSafeFile.h"
#include <arpa/inet.h>

namespace sntp {
namespace {

constexpr u32 mostStoredServers = 4;
constexpr char driftFile[] = "/ram/ntp.drift";

// The first address determines the family.
bool AaSNTPCheckIpAddress(const std::string& text, int& family)
{
    const Address address(text);
    if (!address) {
        print.err("%s(): Address family not valid ipAddress=" MARKED("%s"), __func__, text.c_str());
        return false;
    }
    if (family && family != address.family) {
        print.err("%s(): Address family mismatch!", __func__);
        return false;
    }
    family = address.family;
    return true;
}

std::string interfaceLines(const Configuration& c)
{
    const std::string dscp = c.dscp == AASNTP_NO_DSCP ? "" : aaFormat("dscp %d\n", c.dscp);
    if (AaSNTPIsBaseInUse())
        return dscp;
    if (c.internal == noAddress && c.path == noAddress)
        return "";
    std::string lines = "interface ignore wildcard\n";
    if (c.internal != noAddress)
        lines += "interface listen " + c.internal + "\n";
    if (!dscp.empty())
        lines += "interface listen " + c.path + "\n" + dscp;
    return lines;
}

// Replaces the file as a whole, because ntpd may be reading it.
bool AaSNTPCreateNtpConfigGeneral(const Configuration& c, const char* file, const char* stepLine, u32 maxDist)
{
    std::string text =
        "# --- GENERAL CONFIGURATION ---\n#\n#created by AaSNTP\n#\n#------------------------------\n\n";
    text += interfaceLines(c) + stepLine + "tos basedate 1980-01-06\ntinker panic 0\n";
    text += c.family == AF_INET6 ? "restrict -6 default ignore\nrestrict -6 ::1\ndisable monitor\n"
                                 : "restrict default ignore\nrestrict 127.0.0.1\ndisable monitor\n";
    if (maxDist)
        text += aaFormat("tos maxdist %g\n", double(float(maxDist) / 1e9f));
    for (const auto& [address, isFalseTicker] : c.servers)
        text += aaFormat("restrict %s nomodify notrap nopeer noquery\nserver %s minpoll 4 maxpoll 10 %s%s \n",
                         address.c_str(), address.c_str(), maxDist ? "burst iburst" : "iburst",
                         c.noselectMode || isFalseTicker ? " noselect" : "");
    text += "#\n# drift file.\n#\ndriftfile " + aaNativePath(driftFile) + "\n\n";

    const std::string native = aaNativePath(file);
    if (native.empty()) {
        print.err("%s: Error - cannot gather AaFile absolute path for %s", __func__, file);
        return false;
    }
    const int error = aaSafeFileWrite(native, text);
    if (error == ENOSPC || error == EIO)
        print.err("%s: Error writing to file.", __func__);
    else if (error)
        print.err("%s: Could not open fileName=%s file !!!", __func__, file);
    return !error;
}

} // namespace

Address::Address(const std::string& text)
{
    for (const int candidate : {AF_INET, AF_INET6})
        if (!family && inet_pton(candidate, text.c_str(), bytes) == 1)
            family = candidate;
}

std::optional<Configuration> Configuration::from(const SAaSNTPConfiguration& request)
{
    constexpr auto* function = "ConfigureImpl";
    Configuration c = {textOf(request.pathIPAddress), textOf(request.dvqInternalNtpIPAddress),
                       request.pathDscp, request.maxDist, request.noselectMode != 0};
    print.inf("%s: pathIPAddress found in configuration ip = " MARKED("%s"), function, c.path.c_str());
    print.inf("%s: dvqInternalNtpIPAddress found in configuration ip = " MARKED("%s"), function,
              c.internal.c_str());
    print.inf("%s: pathDscp: %d, maxDist: %u, noselectMode: %u", function, c.dscp, c.maxDist, c.noselectMode);
    const u32 count = request.numOfExternalNtpServers;
    if (count > AASNTP_MAX_SERVERS) {
        print.err("%s: %u servers do not fit into a configuration", function, count);
        return {};
    }
    if (count > mostStoredServers)
        print.wrn("%s: only the first %u of %u servers are used", function, mostStoredServers, count);
    if (!AaSNTPIsBaseInUse() && c.path != noAddress && !AaSNTPCheckIpAddress(c.path, c.family)) {
        print.err("%s: pathIPAddress wrongly passed to configuration " MARKED("%s"), function,
                  c.path.c_str());
        return {};
    }
    for (u32 i = 0; i < std::min(count, mostStoredServers); ++i) {
        const std::string server = textOf(request.externalNtpServers[i]);
        print.inf(
            "%s: Ip address found in configuration - currentConfiguration->externalNtpServers[%d] = " MARKED(
                "%s"),
            function, i, server.c_str());
        if (!AaSNTPCheckIpAddress(server, c.family)) {
            print.err("%s: Ip address check error in configuration->externalNtpServers[i] = " MARKED("%s"),
                      function, server.c_str());
            return {};
        }
        c.servers.push_back({server});
    }
    return c;
}

bool Configuration::writeFiles() const
{
    print.dbg("%s: Create common ntpd config file", "AaSNTPCreateNtpConfig");
    const bool isWritten = AaSNTPCreateNtpConfigGeneral(*this, standardFile, "", maxDist);
    print.dbg("%s: Create Ntpd config file for one shot option", "AaSNTPCreateNtpConfigOneShot");
    return AaSNTPCreateNtpConfigGeneral(*this, oneShotFile, "tinker step 0.000001\n", 0) && isWritten;
}

} // namespace sntp
