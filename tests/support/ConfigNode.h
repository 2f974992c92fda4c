// A node that runs only the configuration service, in its own folders.
#pragma once
#include "TestProcess.h"
#include <memory>
#include <string>

class ConfigNode {
public:
    ConfigNode();

    void startCe(); // ends the running daemon first
    std::string file(const std::string& path) const { return node_.folder() + "/" + path; }
    std::string read(const std::string& path) const; // returns an empty text if the file does not exist
    void write(const std::string& path, const std::string& text) const;

private:
    TestNodeName node_;
    std::unique_ptr<TestProcess> ce_;
};

// Starts the configuration service of an application.
void startConfigApp();
