/*
 * Runs the configuration daemon in a child process and lets the caller act as an application
 * beside it. The constructor creates the volume folders and an early configuration that points to
 * them, and startCe() passes that file to the daemon. Daemon and application both mark the volumes
 * as online between their early and main startup.
 */
#include "ConfigNode.h"
#include "AaConfig.h"
#include "AaConfigTag.h"
#include "AaSafeFile.h"
#include <filesystem>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

// Adds the group of the configuration files to /etc/group, only for this process and its children.
static bool knowsConfigGroup(const std::string& folder)
{
    std::string groups;
    aaSafeFileRead("/etc/group", groups);
    if (groups.find("btssw:") != std::string::npos)
        return true;
    // The private remount has to precede the bind mount, which would otherwise spread to the
    // system's other mount namespaces.
    return aaSafeFileWrite(folder + "/group", groups + "btssw:x:990:\n") == 0 && unshare(CLONE_NEWNS) == 0 &&
           mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
           mount((folder + "/group").c_str(), "/etc/group", nullptr, MS_BIND, nullptr) == 0;
}

static void volumesAreOnline()
{
    AaConfigTagSetU32("sys.fs.temp.online", 1);
    AaConfigTagSetU32("sys.fs.persistent.online", 1);
}

AA_CHILD(configCe)
{
    AaConfigCeEarlyStartup(args[0].c_str());
    volumesAreOnline();
    AaConfigCeStartup();
    AaConfigEeStartup(105);
    // startCe() waits for this line, so it must follow the whole startup.
    puts("ready");
    for (;;)
        pause();
}

void startConfigApp()
{
    AaConfigEarlyStartup();
    volumesAreOnline();
    AaConfigEeStartup(105);
}

ConfigNode::ConfigNode()
{
    for (const char* volume : {"ram", "rom", "rpram"})
        std::filesystem::create_directory(file(volume));
    std::string early = "<config>\n";
    // For example, "temp" and "ram" set sys.fs.temp.path to the folder's "ram/".
    for (auto [tag, volume] : {std::pair{"temp", "ram"}, {"persistent", "rom"}, {"rpram", "rpram"}})
        early += std::string("    <tag name=\"sys.fs.") + tag + ".path\" type=\"string\">" + file(volume) +
                 "/</tag>\n";
    write("early.xml", early +
                           "    <tag name=\"qox.service.aasystime.master\" type=\"u32\">1</tag>\n"
                           "    <tag name=\"qox.service.aaconfig.shell.stream.port\" type=\"u32\">7</tag>\n"
                           "</config>\n");
    if (!knowsConfigGroup(node_.folder()))
        throw std::runtime_error("needs the right to mount");
}

void ConfigNode::startCe()
{
    // Assigning alone would start the new daemon before the old one is killed.
    ce_.reset();
    ce_ = std::make_unique<TestProcess>("configCe", std::vector{file("early.xml")});
    ASSERT_EQ("ready", ce_->readLine());
}

std::string ConfigNode::read(const std::string& path) const
{
    std::string text;
    aaSafeFileRead(file(path), text);
    return text;
}

void ConfigNode::write(const std::string& path, const std::string& text) const
{
    ASSERT_EQ(0, aaSafeFileWrite(file(path), text));
}
