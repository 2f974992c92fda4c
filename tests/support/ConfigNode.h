// A node of which only the configuration service runs, in folders of its own.
#pragma once
#include "TestProcess.h"
#include <memory>
#include <string>

class ConfigNode {
public:
    ConfigNode();

    void startCe(); // also again: the old one is ended first
    std::string file(const std::string& path) const { return node_.folder() + "/" + path; }
    std::string read(const std::string& path) const; // empty: not there
    void write(const std::string& path, const std::string& text) const;

private:
    TestNodeName node_;
    std::unique_ptr<TestProcess> ce_;
};

// What an application does first.
void startConfigApp();
