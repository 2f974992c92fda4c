// One run of the command "log". It fetches the files of tech-log servers into "/ram" or a zip.
#pragma once
#include "AaFileHelpers.h"
#include "AaShellLines.h"
#include "AaSysComAsk.h"
#include "AaSysComClient.h"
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

// Fetches a file into the archive or "/ram". Returns the path of the archive or the file; empty: failed.
std::string fetchFile(const CollectionOptions& options, const AaShellLines& say, TAaSysComNid node,
                      const std::string& localName, const std::string& physicalName);

class Collection {
public:
    Collection(const CollectionOptions& options, const AaShellLines& say) : options_(options), say_(say) {}
    ~Collection();
    void run();

private:
    struct Progress {
        AaSysComClient server;
        u32 inquiriesMissed = 0; // in a row
        u32 frozen = 0, offered = 0;
        bool isProbed = false;   // whether the server has another collector
        bool isLastHere = false; // the last offered file was fetched
        std::string missing;     // names of files that were not fetched
        std::string outside;     // paths of fetched files that are not in the archive
    };

    std::set<TAaSysComSicad> announcedServers();
    void forgetGone(bool inquires);
    void converse();
    void askRefusingAgain();
    void endAll();
    void begin(TAaSysComSicad server);
    void onPrepared(const AaMessage& answer);
    void onStored(const AaMessage& answer);
    std::string localName(TAaSysComNid node, const std::string& logicalName);
    void requestStore(TAaSysComSicad server);
    void tellResult(TAaSysComSicad server) const;
    void tellArchive() const;
    void end(TAaSysComSicad server);
    template <class T>
    void send(TAaSysComMsgId id, const T& payload, TAaSysComSicad server);

    const CollectionOptions& options_;
    const AaShellLines& say_;
    const AaFilePrivacy privacy_; // the files may contain cores
    std::optional<AaAsker> own_{std::in_place};
    std::map<TAaSysComSicad, Progress> filesOf_; // the servers that are not finished
    std::set<TAaSysComSicad> refusing_;          // these have another collector
    std::set<std::string> names_;                // names of the files that this run has fetched
};

} // namespace aaTrbl
