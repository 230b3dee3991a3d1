/*
 * Checks that reading a geodatabase with prepared files beside it leaves the user's files in
 * another folder alone. The fixture makes a real table in one temporary folder and keeps the files
 * at risk in a second, `home`. The tests plant a journal or links beside the database, read the
 * table through the workspace, and then look at what is left in `home`.
 */
#include <fstream>
#include <gtest/gtest.h>
#include <numeric>
#include "Modules/testing/testing.h"

inline namespace tessarin {

namespace {

using namespace testing_support;
namespace fs = std::filesystem;

std::string bigEndian(std::initializer_list<uint32_t> numbers) {
    std::string bytes;
    for (const uint32_t number : numbers)
        for (int shift = 24; shift >= 0; shift -= 8) bytes += char(number >> shift);
    return bytes;
}

// The state after a crash while several databases were being changed at once: `shared` is their super-journal.
void leaveJournal(const fs::path& database, const std::string& shared) {
    const std::string magic = bigEndian({0xD9D505F9, 0x20A163D7});
    std::string header = magic + bigEndian({0, 1, uint32_t(fs::file_size(database) / 4096), 512, 4096});
    header.resize(512);
    std::ofstream(database.string() + "-journal", std::ios::binary)
        << header << bigEndian({0x40000000 / 4096 + 1}) << shared
        << bigEndian({uint32_t(shared.size()), std::accumulate(shared.begin(), shared.end(), uint32_t(0))}) << magic;
}

struct GeodatabasesFromElsewhere : testing::Test {
    const TemporaryFolder folder, home;
    const fs::path file = folder / "data.gpkg";
    void SetUp() override {
        makeTable(openWorkspace(CLSID_SqlWorkspaceFactory, file).get(), L"places", {{L"Name", norvFieldText}}, {{L"Bern"}});
    }
    std::string read() {
        ComPtr<ITable> table;
        check(need<ITableWorkspace>(openWorkspace(CLSID_SqlWorkspaceFactory, file))->OpenTable(L"places"_bstr, &table));
        return rows(table.get(), {L"Name"});
    }
};

TEST_F(GeodatabasesFromElsewhere, DeleteNoFileThatTheirJournalNames) {
    // Only the third name ends in "-mj" and nine hexadecimal digits, so it alone counts as a
    // super-journal and goes with the rollback.
    for (const auto& [name, stays] : {std::pair("letter", true), {"other.gpkg-wal", true}, {"other.gpkg-mj0A1B2C9F0", false}}) {
        // A super-journal lists its journals, each ended by a zero byte. By content all three
        // files qualify, so the name decides.
        std::ofstream(home / name) << file.string() << "-journal" << '\0';
        leaveJournal(file, home / name);
        EXPECT_EQ(read(), "Bern");
        EXPECT_EQ(fs::exists(home / name), stays) << name;
        EXPECT_FALSE(fs::exists(file.string() + "-journal"));
    }
}

TEST_F(GeodatabasesFromElsewhere, TakeNoFilesOfTheUserForLocks) {
    std::ofstream(home / "places") << "text";
    fs::create_directory_symlink(home.path(), folder / ".data.gpkg.locks");
    EXPECT_EQ(read(), "Bern");
    EXPECT_TRUE(fs::exists(home / "places"));

    fs::create_directory(folder / ".data.gpkg.locks");
    // This throws if `places` exists there already, so the first read must have left neither the
    // link to `home` nor such a file.
    fs::create_symlink(home / "new", folder / ".data.gpkg.locks/places");
    EXPECT_EQ(read(), "Bern");
    EXPECT_FALSE(fs::exists(home / "new"));
}

}

}
