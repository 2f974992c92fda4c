// The volumes "/ram/", "/rom/" and "/ffs/" in temporary folders, for this process only.
#pragma once
#include "AaConfigTag.h"
#include "AaFile.h"
#include "AaSafeFile.h"
#include "TestProcess.h"
#include <filesystem>
#include <gtest/gtest.h>

class Volumes : public testing::Test {
protected:
    // The folders and their tags must exist before the startup calls, which mount the volumes from
    // them.
    Volumes()
    {
        for (auto [volume, tag] : {std::pair{"ram", "sys.fs.temp.path"},
                                   {"rom", "sys.fs.persistent.path"},
                                   {"ffs", "sys.fs.ffs.path"}}) {
            std::filesystem::create_directory(native(volume));
            AaConfigTagSetString(tag, (native(volume) + "/").c_str());
        }
        AaFileCeStartup();
        AaFileEeStartup();
    }
    ~Volumes() override { AaFileEeShutdown(); }

    std::string native(const std::string& path) const { return node_.folder() + "/" + path; }
    void write(const std::string& path, std::string_view content) const
    {
        // A fatal assertion leaves only this helper, so the calling test goes on after a failed
        // write.
        ASSERT_EQ(0, aaSafeFileWrite(native(path), content));
    }
    std::string read(const std::string& path) const
    {
        std::string content;
        EXPECT_EQ(0, aaSafeFileRead(native(path), content)) << path;
        return content;
    }

private:
    // Members are destroyed after the destructor's body, so the folder's owner outlives the
    // shutdown. It is also ready before the constructor's body calls native().
    TestNodeName node_;
};
