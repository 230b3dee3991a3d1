// Colleagues work in one folder. What one does is there for all, or it is refused and changes nothing.
#include <fstream>
#include <map>
#include <sstream>
#include "Modules/testing/otherUsers.h"
#include "Modules/testing/testing.h"

inline namespace tessarin {

using namespace testing_support;
namespace fs = std::filesystem;

namespace {

struct Format { const char* name; const wchar_t* format; };
// Other tests pick from this list by position: PrivateFilesAreCopiedForTheirOwnersAlone takes
// entries 0 and 3, the TIFF and the IMAGINE file.
constexpr Format formats[] = {{"a.tif", L"TIFF"}, {"a.png", L"PNG"}, {"a.dat", L"ENVI"}, {"a.img", L"IMAGINE Image"}};

// By names: "664 GROUP" with the content
std::map<std::string, std::string> filesIn(const fs::path& folder) {
    std::map<std::string, std::string> files;
    for (const auto& entry : fs::directory_iterator(folder)) {
        struct stat status{};
        std::ostringstream text;
        // This follows links, so a link is listed with the mode, group and content of its target.
        stat(entry.path().c_str(), &status);
        // No blank separates the group from the content: a file with mode 0664, group 20003 and
        // the text "ab" becomes "664 20003ab". Callers therefore compare a prefix of fixed length,
        // or the whole string to find changes in rights and content at once.
        text << std::oct << (status.st_mode & 07777) << std::dec << " " << status.st_gid << std::ifstream(entry.path()).rdbuf();
        files[entry.path().filename()] = text.str();
    }
    return files;
}

// By Anna: a raster with a side-car of such a mode.
void makeTeamFile(const TemporaryFolder& folder, const Format& file, mode_t sideCar = 0664) {
    ASSERT_EQ(chown(folder.path().c_str(), 0, team), 0);
    // The set-group-ID bit gives new files the group of the folder, whoever creates them, and the
    // group may write here.
    ASSERT_EQ(chmod(folder.path().c_str(), 02775), 0);
    actAs(anna, [&] {
        makeFile(folder / file.name, {}, file.format);
        check(query<IRasterDatasetImpl>(openDataset(folder / file.name))->AlterNoDataValue(Variant(11)));
        // The modes are set explicitly, so they don't depend on the umask. It has to happen as
        // Anna, who owns the files.
        for (const auto& entry : fs::directory_iterator(folder.path()))
            chmod(entry.path().c_str(), entry.path().extension() == ".xml" ? sideCar : 0664);
    });
}

// Replaces the raster by a single pixel of value 5. The result is released on return, so callers
// look at the files after this reference to the new dataset is gone.
HRESULT saveOver(const TemporaryFolder& folder, const Format& file) {
    ComPtr<IDataset> saved;
    return query<ISaveAs>(makeRaster({.columns = 1, .rows = 1, .values = {5}}))
        ->SaveAs(BString(String(file.name)), openFolder(folder.path()).get(), BString(file.format), &saved);
}

}

TEST(SharedFolders, FilesKeepTheirRights) {
    // Only root can give files to other owners and act as other users, so without root there is
    // nothing to test.
    if (geteuid() != 0) GTEST_SKIP();
    for (const Format& file : formats)
        for (const uid_t user : {bert, uid_t(0)}) {
            // The folder is new for each user, as the save at the end of a round replaces Anna's
            // raster.
            const TemporaryFolder folder;
            makeTeamFile(folder, file);
            const auto expectRights = [&](const char* action) {
                // The first 9 characters are the mode and the group. The owner is not compared,
                // because an action may replace a file by one that belongs to the user.
                for (const auto& [name, text] : filesIn(folder.path())) EXPECT_EQ(text.substr(0, 9), "664 20003") << action << " " << name;
            };
            actAs(user, [&] { check(query<IRasterDatasetImpl>(openDataset(folder / file.name))->AlterNoDataValue(Variant(12))); });
            expectRights("NoData");
            actAs(user, [&] { check(query<IRasterDatasetEdit>(openDataset(folder / file.name))->AlterColormap(redMap().get())); });
            expectRights("colours");
            const auto seen = [&] { return pixels(openDataset(folder / file.name).get()); };
            // Anna must still be able to read what the other user wrote. Pixel 12 is now masked,
            // and 11, the NoData value set by makeTeamFile, is visible again.
            actAs(anna, [&] { EXPECT_EQ(seen(), "0 1 2 3 / 10 11 . 13 / 20 21 22 23") << file.name; });
            actAs(user, [&] { EXPECT_EQ(saveOver(folder, file), S_OK); });
            expectRights("save");
            actAs(anna, [&] { EXPECT_EQ(seen(), "5") << file.name; });
        }
}

// Each action would have to replace or remove a file of someone else after, or along with, one
// that the user does own. It must be refused as a whole, not halfway.
TEST(SharedFolders, FilesThatMayNotGoKeepTheOthersThere) {
    if (geteuid() != 0) GTEST_SKIP();
    const auto table = makeTable(memoryWorkspace().get(), L"classes", {{L"Value", norvFieldInteger}}, {{1}});
    for (const Format& file : formats) {
        const TemporaryFolder folder;
        makeTeamFile(folder, file);
        const auto putTable = [&] { return query<IRasterDatasetEdit>(openDataset(folder / file.name))->AlterAttributeTable(table.get()); };
        // The first call runs as root and must succeed, so that the raster has a table before the
        // owners are set. Later the same function is one of the refused actions.
        ASSERT_EQ(putTable(), S_OK);
        const fs::path other = "b" + fs::path(file.name).extension().string();  // deleted, except for its side-car
        fs::copy_file(folder / (std::string(file.name) + ".aux.xml"), folder / (other.string() + ".aux.xml"));
        for (const auto& entry : fs::directory_iterator(folder.path())) {
            const bool isSideCar = entry.path().extension() == ".xml" || entry.path().extension() == ".dbf";
            // The owners are split: Bert may remove the image but not its side-cars, and Anna the
            // reverse.
            ASSERT_EQ(chown(entry.path().c_str(), isSideCar ? anna : bert, team), 0);
        }
        // The sticky bit lets only the owner of a file, the owner of the folder or root remove or
        // rename it, although the group may write to the folder.
        ASSERT_EQ(chmod(folder.path().c_str(), 03775), 0);
        const auto before = filesIn(folder.path());
        const std::pair<const char*, std::function<HRESULT()>> actions[] = {
            {"save", [&] { return saveOver(folder, file); }},
            {"rename", [&] { return query<IDataset>(openDataset(folder / file.name))->Rename(L"c"_bstr); }},
            {"copy",
             [&] {
                 ComPtr<IDataset> copy;
                 return query<IDataset>(openDataset(folder / file.name))
                     ->Copy(BString(String(other.c_str())), openFolder(folder.path()).get(), &copy);
             }},
            {"delete", [&] { return query<IDataset>(openDataset(folder / file.name))->Delete(); }},
            {"table", putTable},
        };
        // The actions share one folder, which works because each must leave it as it was.
        for (const auto& [name, act] : actions) {
            actAs(bert, [&] { EXPECT_EQ(act(), STG_E_ACCESSDENIED) << name << " " << file.name; });
            EXPECT_EQ(filesIn(folder.path()), before) << name << " " << file.name;
        }
        // The opposite case: Anna owns the side-cars, but the image is Bert's.
        actAs(anna, [&] { EXPECT_EQ(query<IDataset>(openDataset(folder / file.name))->Delete(), STG_E_ACCESSDENIED); });
        EXPECT_EQ(filesIn(folder.path()), before) << file.name;
    }
}

// A colleague may put links to them beside a raster.
TEST(SharedFolders, PrivateFilesAreCopiedForTheirOwnersAlone) {
    if (geteuid() != 0) GTEST_SKIP();
    ComPtr<IDataset> copy;
    const std::function<HRESULT(const TemporaryFolder&, IRasterDataset*)> actions[] = {
        [](auto&, IRasterDataset* dataset) {
            return query<IRasterEdit>(fullRaster(dataset))->Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelU8).get());
        },
        [](auto&, IRasterDataset* dataset) { return query<IRasterDatasetImpl>(dataset)->AlterNoDataValue(Variant(12)); },
        [&](auto& folder, IRasterDataset* dataset) {
            return query<IDataset>(dataset)->Copy(L"b"_bstr, openFolder(folder.path()).get(), &copy);
        }};
    for (const Format& file : {formats[0], formats[3]})
        for (const auto& act : actions) {
            const TemporaryFolder folder, home;
            makeTeamFile(folder, file);
            std::ofstream(home / "private") << "<PAMDataset><Metadata><MDI key=\"Key\">secret</MDI></Metadata></PAMDataset>";
            // The test runs as root, so root owns this file. Its mode differs from 0600, which
            // shows below that the rights of a copy are not simply those of the source.
            ASSERT_EQ(chmod((home / "private").c_str(), 0640), 0);
            const fs::path sideCar = folder / (std::string(file.name) + ".aux.xml");
            fs::remove(sideCar);
            // The side-car is now a link out of the folder, and reading the metadata of the raster
            // leads to the private file.
            fs::create_symlink(home / "private", sideCar);
            EXPECT_EQ(act(folder, openDataset(folder / file.name).get()), S_OK) << file.name;
            // The copy is let go before the files are examined.
            copy.reset();
            int copies = 0;
            for (const auto& [name, text] : filesIn(folder.path())) {
                // The link itself also shows the secret, as filesIn reads through it. Only regular
                // files count as copies.
                if (text.find("secret") == text.npos || fs::is_symlink(folder / name)) continue;
                EXPECT_EQ(text.substr(0, 4), "600 ") << name;
                ++copies;
            }
            // Zero would mean that the metadata was lost, and two that the secret was spread
            // further than needed.
            EXPECT_EQ(copies, 1) << file.name;
        }
}

TEST(SharedFolders, CopiesAreForTheTeamThere) {
    if (geteuid() != 0) GTEST_SKIP();
    const TemporaryFolder folder, home;
    ASSERT_EQ(chown(home.path().c_str(), anna, anna), 0);
    ASSERT_EQ(chown(folder.path().c_str(), 0, team), 0);
    ASSERT_EQ(chmod(folder.path().c_str(), 02775), 0);
    actAs(anna, [&] {
        // This mask takes write access from the group and all access from others, and the source
        // lies in a folder of Anna's own group. Bert can read the copy only if it gets the group
        // of the target folder.
        umask(027);
        ComPtr<IDataset> copy;
        const auto own = makeFile(home / "a.tif", {.columns = 2, .rows = 1});
        EXPECT_EQ(query<IDataset>(own)->Copy(L"a.tif"_bstr, openFolder(folder.path()).get(), &copy), S_OK);
    });
    actAs(bert, [&] { EXPECT_EQ(pixels(openDataset(folder / "a.tif").get()), "0 1"); });
}

TEST(SharedFolders, FoldersAboveMayBeClosed) {
    if (geteuid() != 0) GTEST_SKIP();
    const TemporaryFolder closed;
    const fs::path before = fs::current_path(), inside = closed / "inside";
    fs::create_directory(inside);
    ASSERT_EQ(chown(inside.c_str(), anna, anna), 0);
    // Root owns the outer folder, so with this mode Anna can't pass through it. Absolute paths to
    // the inner folder fail for her, and only relative ones work.
    ASSERT_EQ(chmod(closed.path().c_str(), 0700), 0);
    // This comes before the change of user, since Anna could not enter the folder by its path.
    fs::current_path(inside);
    actAs(anna, [] {
        makeFile("a.png", {.columns = 2, .rows = 1}, L"PNG").reset();
        EXPECT_EQ(pixels(openDataset("a.png").get()), "0 1");
        const auto tables = openTableFolder(".");
        EXPECT_EQ(rows(makeTable(tables.get(), L"T", {{L"Number", norvFieldInteger}}, {{1}}).get(), {L"Number"}), "1");
    });
    // The process must leave the folder before it is removed, and later tests expect the old
    // working directory.
    fs::current_path(before);
}

TEST(SharedFolders, NobodyReplacesWhatHeMayNotRead) {
    if (geteuid() != 0) GTEST_SKIP();
    const TemporaryFolder folder;
    // Bert may write to the folder and could replace the side-car, but he can't read what it
    // holds.
    makeTeamFile(folder, formats[0], 0600);
    const auto before = filesIn(folder.path());
    actAs(bert, [&] {
        const auto dataset = openDataset(folder / "a.tif");
        // Statistics are still computed for him, though the comparison at the end shows that
        // nothing is stored. An explicit change is refused instead.
        EXPECT_EQ(query<IDatasetStatistics>(dataset)->ComputeStatistics(0), S_OK);
        EXPECT_EQ(query<IRasterDatasetImpl>(dataset)->AlterNoDataValue(Variant(12)), STG_E_ACCESSDENIED);
    });
    EXPECT_EQ(filesIn(folder.path()), before);
}

}
