// The logging state of a whole node in one test process; children join it.
#pragma once
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "Node/SharedState.h"
#include "TestProcess.h"
#include <optional>
#include <string>
#include <vector>

constexpr u32 TEST_FEATURE = 0x230001; // "EXTLOG/Feature"

class SyslogNode {
public:
    SyslogNode(const std::string& folder = {}); // a new node, or the one that the parent process names
    ~SyslogNode();
    // Takes all prints out of a domain and returns their lines, without the line ends.
    static std::vector<std::string> drain(u32 domain = AASYSLOG_DOMAIN_DEFAULT);
    static CSyslogStorage& storage(u32 domain = AASYSLOG_DOMAIN_DEFAULT);

    std::string folder;

private:
    std::optional<TestNodeName> name_;
};

// For child processes: sets the node's tags and R&D parameters, then starts logging as an application does.
void joinSyslogNode();
void setRad(u32 value); // of TEST_FEATURE

// The text of a line, after "INF/".
std::string textOf(const std::string& line);
