// A PC in a folder of its own that tests fill with files and registry keys. It is read as the real one is.
#pragma once

#include <algorithm>
#include <fstream>
#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>

#include "platform/drives.h"
#include "platform/fake/fake_platform.h"
#include "platform/linux/services.h"

namespace pexlo {

class TestPc {
public:
    TestPc()
    {
        std::filesystem::create_directories(root() / "dosdevices");
        for (std::string letter : {"c", "d"}) {
            std::filesystem::create_directories(root() / ("drive_" + letter));
            std::filesystem::create_directory_symlink("../drive_" + letter,
                                                      root() / "dosdevices" / (letter + ":"));
        }
        system = fake.platform();
        system.drives = linux_drives(root());
        system.registry = linux_registry(root());
    }

    Path root() const { return folder_.path(); }

    void folder(std::string_view path)
    {
        std::filesystem::create_directories(*system.drives->to_native(path));
    }
    void file(std::string_view path, std::string_view content)
    {
        auto native = *system.drives->to_native(path);
        std::filesystem::create_directories(native.parent_path());
        std::filesystem::remove(native); // a new file is quicker than an emptied one
        std::ofstream(native, std::ios::binary) << content;
    }

    // Of the whole machine, or of its user. A value without a name is the key's own.
    void key(std::string_view path,
             std::initializer_list<std::pair<std::string_view, std::string_view>> values,
             const char* registry = "system.reg")
    {
        std::ofstream out(root() / registry, std::ios::app);
        out << "\n[" << escaped(path) << "] 1750000000\n";
        for (const auto& [name, value] : values)
            out << (name.empty() ? "@" : '"' + escaped(name) + '"') << "=\"" << escaped(value) << "\"\n";
    }

    FakeSystem fake;
    Platform system;

private:
    static std::string escaped(std::string_view text)
    {
        std::string result;
        for (char byte : text)
            result.append(byte == '\\' || byte == '"' ? "\\" : "").push_back(byte);
        return result;
    }

    TemporaryFolder folder_;
};

}
