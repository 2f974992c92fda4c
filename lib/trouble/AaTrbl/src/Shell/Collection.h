// One run of the command "log": a collector that fetches the files of tech-log servers into "/ram" or a zip.
#pragma once
#include "AaShellLines.h"
#include "AaSysComAsk.h"
#include "AaTrblMessages.h"
#include <map>
#include <optional>
#include <set>
#include <string>

namespace aaTrbl {

struct CollectionOptions {
    enum class Nodes { Own, One, All } nodes = Nodes::Own;
    u32 coverage = EAaTrblCoverage_Normal;
    TAaSysComNid node = 0;
    const char* zipPath = nullptr;
    const char* tftpAddress = nullptr;
    bool reset = false;
    bool detect = true;
};

// From a server's node into "/ram", and from there into the archive if there is one.
void fetchFile(const CollectionOptions& options, const AaShellLines& say, TAaSysComNid node,
               const std::string& logicalName, const std::string& physicalName);

class Collection {
public:
    Collection(const CollectionOptions& options, const AaShellLines& say) : options_(options), say_(say) {}
    ~Collection();
    void run();

private:
    std::set<TAaSysComSicad> announcedServers();
    void forgetWithdrawn();
    void forgetDeadNodes();
    void converse();
    void endAll();
    void begin(TAaSysComSicad server);
    void onPrepared(const AaMessage& answer);
    void onStored(const AaMessage& answer);
    void requestStore(TAaSysComSicad server);
    void end(TAaSysComSicad server);
    bool isGone(TAaSysComSicad server, bool isSilent) const;
    void send(TAaSysComMsgId id, u32 word, TAaSysComSicad server);

    const CollectionOptions& options_;
    const AaShellLines& say_;
    std::optional<AaAsker> own_{std::in_place};
    std::map<TAaSysComSicad, u32> filesOf_; // the servers at work, and how many files each has offered
    std::map<TAaSysComNid, u32> missedEchoes_;
};

} // namespace aaTrbl
