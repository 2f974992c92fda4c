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

// Into the archive, else into "/ram", under its local name. The path of what has it now, empty when neither.
std::string fetchFile(const CollectionOptions& options, const AaShellLines& say, TAaSysComNid node,
                      const std::string& localName, const std::string& physicalName);

class Collection {
public:
    Collection(const CollectionOptions& options, const AaShellLines& say) : options_(options), say_(say) {}
    ~Collection();
    void run();

private:
    struct Progress {
        u32 frozen = 0, offered = 0;
        bool isLastHere = false; // the file that was offered last
        std::string missing;     // names
        std::string outside;     // paths of files that are here, but not in the archive
    };

    std::set<TAaSysComSicad> announcedServers();
    void forgetWithdrawn();
    void forgetDeadNodes();
    void converse();
    void askRefusingAgain();
    void endAll();
    void begin(TAaSysComSicad server);
    void onPrepared(const AaMessage& answer);
    void onStored(const AaMessage& answer);
    void onListed(const AaMessage& answer);
    std::string localName(TAaSysComNid node, const std::string& logicalName);
    void requestStore(TAaSysComSicad server);
    void tellResult(TAaSysComSicad server) const;
    void tellArchive() const;
    void end(TAaSysComSicad server);
    bool isGone(TAaSysComSicad server, bool isSilent) const;
    void send(TAaSysComMsgId id, u32 word, TAaSysComSicad server, u32 flags = 0);

    const CollectionOptions& options_;
    const AaShellLines& say_;
    std::optional<AaAsker> own_{std::in_place};
    std::map<TAaSysComSicad, Progress> filesOf_; // the servers at work
    std::set<TAaSysComSicad> refusing_;          // another collector has them, or a file cannot be prepared
    std::set<TAaSysComSicad> askedLast_;         // no other collector had them, so they are not asked again
    std::set<std::string> names_;                // of files that this run has fetched
    std::map<TAaSysComNid, u32> missedEchoes_;
};

} // namespace aaTrbl
