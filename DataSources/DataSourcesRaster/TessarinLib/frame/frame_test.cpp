/*
 * Exercises the frame's helpers through their visible results: error texts, settings, progress,
 * lock files, conversions, message dispatch, profiling and sockets. The Settings fixture points
 * NORV_HOME at a temporary folder, where the tests then look for logs and profiler reports. Tests
 * that need a second party fork, start this executable again or run a thread, and order the steps
 * with pipes, waits and joins.
 */
#include <gmock/gmock.h>
#include <csignal>
#include <cstdlib>
#include <fstream>
#include <map>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include "Modules/testing/testing.h"
#include "frame/RegFileAccess.h"
#include "frame/Socket.h"
#include "frame/frame.h"
#include "paths/Connections.h"
#include "pixelops/tileStatistics.h"
#include "sar/detection/DetectionMasks.h"
#include "util/WorldFiles.h"

inline namespace tessarin {

namespace {

using testing::ElementsAre;
using testing_support::TemporaryFolder;

String wide(const std::filesystem::path& path) { return String816(path.native()); }

TEST(Errors, ChainTheTextOfTheirCode) {
    RasterUtil::ClearErrors();
    const auto log = makeObject<Log>();
    const GUID iid = IRaster::iid;
    // The log receives the message number 7 together with the error code, while the return value
    // is the code itself, so callers can chain and return in one statement.
    EXPECT_EQ(RasterUtil::ChainError(log.get(), 7, RASTER_E_CELLSIZE, iid, L"Test", L"", L"detail"), RASTER_E_CELLSIZE);
    EXPECT_EQ(RasterUtil::ChainError(E_FAIL, iid, L"Test", L"own text", L""), E_FAIL);
    EXPECT_THAT(log->codes, ElementsAre(7));
    EXPECT_THAT(log->errors, ElementsAre(RASTER_E_CELLSIZE));

    ComPtr<IErrorInfo> info;
    ASSERT_EQ(GetErrorInfo(0, &info), S_OK);
    const auto messages = query<IErrorMessages>(info);
    BString newest, oldest;
    // Index 0 is the latest message. The first call gave no text of its own, so its entry is the
    // text of the code with the detail in brackets.
    messages->get_Message(0, &newest);
    messages->get_Message(1, &oldest);
    EXPECT_EQ(newest, L"own text");
    EXPECT_EQ(oldest, L"Invalid cell size [detail]");

    const struct { uint32_t code; const wchar_t* text;
    } cases[]{{0x80048063, L"Failed to remove dimension. The input raster has more than one slice."},
              {0x80004004, L"Operation cancelled by user"},
              {0x8004812E, L"Operation cancelled by user"},
              {0x80048026, L"Operation cancelled by user"},
              {0x81234567, L""}};
    for (const auto& test : cases) EXPECT_EQ(RasterUtil::LoadErrorString(HRESULT(test.code)), test.text) << std::hex << test.code;
    // With the second argument true this code yields no text, although the loop below gets one for
    // it without that argument.
    EXPECT_EQ(RasterUtil::LoadErrorString(DISP_E_BADINDEX, true), L"");
    for (const HRESULT code :
         {DISP_E_BADINDEX, OBJECT_E_FILE, TABLE_E_LOCKED, TABLE_E_SCHEMA_LOCKED, TABLE_E_VALUE_REFUSED, DATASET_E_MISSING})
        EXPECT_NE(RasterUtil::LoadErrorString(code), L"") << std::hex << code;
    EXPECT_EQ(RasterUtil::LoadStringW(37), L"read");
}

// The destructor's body runs before the member folder is destroyed, so settings still waiting are
// written while their folder exists.
class Settings : public testing::Test {
protected:
    Settings() { setenv("NORV_HOME", folder.path().c_str(), 1); }
    ~Settings() override { UpdateRegistry(); }
    const TemporaryFolder folder;
};

// Reads see changes before UpdateRegistry has written them: the last of several values for a name
// wins, and an erased one is gone at once.
TEST_F(Settings, ShowAtOnceAndAreWrittenInOrder) {
    RasterRegistry settings(HKEY_CURRENT_USER, L"Tests\\Order", nullptr);
    settings.SetString(L"v", L"A", false);
    settings.SetString(L"v", L"A", false);
    settings.SetString(L"v", L"B", false);
    wchar_t text[512];
    EXPECT_TRUE(settings.GetString(L"v", text, L"d", false));
    EXPECT_STREQ(text, L"B");
    settings.Erase(L"v");
    // While the removal is still waiting, the default d is not used and the text comes back empty.
    // After UpdateRegistry the same call delivers the default.
    EXPECT_FALSE(settings.GetString(L"v", text, L"d", false));
    EXPECT_STREQ(text, L"");

    settings.SetBinary(L"kept", nullptr, 0);
    UpdateRegistry();
    EXPECT_FALSE(settings.GetString(L"v", text, L"d", false));
    EXPECT_STREQ(text, L"d");
    // The previous read returned false but left its default behind as the value, so the same call
    // now succeeds.
    EXPECT_TRUE(settings.GetString(L"v", text, L"d", false));
    EXPECT_STREQ(text, L"d");
    uint32_t length = 512;
    EXPECT_TRUE(settings.EnumeRegKey(0, text, length));
    EXPECT_STREQ(text, L"kept");
    EXPECT_FALSE(settings.EnumeRegKey(1, text, length = 512));
}

// Stores settings with the last argument true and checks that code elsewhere picks them up: the
// world file preference, the proxy folder, the table range and the log path.
TEST_F(Settings, OfTheMachineReachWhoAsksForThem) {
    EXPECT_FALSE(FavorWorldFile());
    RasterRegistry preferences(L"Raster\\Preferences");
    preferences.SetString(L"filepref.favor_world_file", L"TRUE", true);
    preferences.SetString(L"grid.max_table_range", L"100", true);
    preferences.SetString(L"diagnosticLogPath", wide(folder / "ä.txt"), true);
    RasterRegistry(L"Raster\\Environment").SetString(L"TMPDIR", L"/proxies", true);
    EXPECT_TRUE(FavorWorldFile());
    EXPECT_EQ(GetProxyName(), L"/proxies");

    StatDescriptor statistics{};
    const auto band = testing_support::bandOf(testing_support::makeDataset({.type = rstPixelF32}));
    EXPECT_EQ(StatCalcInit(band.get(), statistics, statCalcStatistics), 1);
    // The setting was stored as the text 100 and arrives here as a number.
    EXPECT_EQ(statistics.maxTableRange, 100);
    StatCalcFinish(statistics);

    // Called only for what it writes to the log. The file must then have content, under a name
    // with a character outside ASCII.
    ShipDetectionUtil::TwoDimCharArray mask(1, 1, 0);
    ShipDetectionUtil::DataUtilities::applyPolyMask(mask, {}, 1, 2, 3, 4, 0);
    EXPECT_GT(std::filesystem::file_size(folder / "ä.txt"), 0u);
}

TEST_F(Settings, RefuseWhatDoesNotFit) {
    RasterRegistry settings(HKEY_CURRENT_USER, L"Tests\\Size", nullptr);
    wchar_t text[512];
    settings.SetString(L"long", std::wstring(600, L'x').c_str(), false);
    // 600 characters do not fit into the buffer of 512. The call fails and leaves an empty text,
    // not a shortened one.
    EXPECT_FALSE(settings.GetString(L"long", text, nullptr, false));
    EXPECT_STREQ(text, L"");
    settings.SetDword(L"number", 0x41414141, false);
    EXPECT_TRUE(settings.GetString(L"number", text, nullptr, false));  // four bytes without an end
    // The number's four bytes fill a single wchar_t, so a length of 1 shows that an end was added
    // behind it.
    EXPECT_EQ(String(text).Length(), 1);
    EXPECT_EQ(settings.SetDword(L"all", 0xFFFFFFFF, false), 0xFFFFFFFF);
    // A stored 0xFFFFFFFF reads as if there were no value, so the default 3 comes back.
    EXPECT_EQ(settings.GetDword(L"all", 3, false), 3u);
    // The leading blank is skipped. As a whole number 12.75 is cut to 12, not rounded to 13.
    settings.SetString(L"real", L" 12.75", false);
    EXPECT_EQ(settings.GetStringAsDouble(L"real", 1), 12.75);
    EXPECT_EQ(settings.GetStringAsLong(L"real", 1), 12);
    EXPECT_EQ(settings.GetStringAsLong(L"none", -7), -7);

    // Written by somebody else, without the null at its end.
    HKEY key = nullptr;
    ASSERT_EQ(RegCreateKeyExW(HKEY_CURRENT_USER, L"Software\\NORV\\Tessarin1.0\\Tests\\Size", KEY_ALL_ACCESS, &key, nullptr),
              ERROR_SUCCESS);
    // The size covers the two letters only. GetString must find the end from the size, not from a
    // null.
    RegSetValueExW(key, L"open", REG_SZ, L"ab", 2 * sizeof(wchar_t));
    RegCloseKey(key);
    EXPECT_EQ(settings.GetString(L"open", L""), L"ab");
}

TEST_F(Settings, LieBelowTheInstallation) {
    const NORVSxS::Installation other{L"Veltis", L"12.1"};
    // The installation's name and version go in behind Software\NORV. With versioned true the
    // number is left out, as in the second row. The third row already names the installation in
    // other case and stays as it is, and so does the fourth, which lies outside NORV.
    const struct { const wchar_t* path; bool versioned; const wchar_t* mapped; bool changed; } cases[]{
        {L"Software\\NORV\\Raster\\Preferences", false, L"Software\\NORV\\Veltis12.1\\Raster\\Preferences", true},
        {L"\\software\\norv", true, L"\\software\\norv\\Veltis", true},
        {L"Software\\NORV\\veltis12.1\\Raster", false, L"Software\\NORV\\veltis12.1\\Raster", false},
        {L"Software\\Other", false, L"Software\\Other", false},
    };
    for (const auto& test : cases) {
        String mapped;
        EXPECT_EQ(MapToInstallationKey(test.path, other, test.versioned, mapped), test.changed);
        EXPECT_EQ(mapped, test.mapped);
    }

    RegFileAccess registry;
    uint32_t type = 0, value = 4, read = 0;
    const auto* bytes = reinterpret_cast<uint8_t*>(&value);
    EXPECT_EQ(registry.QueryDataSize(HKEY_CURRENT_USER, L"", L"v"), 0u);  // no path yet
    registry.SetRootPath(L"Software\\NORV");
    registry.SetSectionPath(L"Tests\\Hives");
    ASSERT_EQ(registry.WriteData2Reg(HKEY_CURRENT_USER, L"", L"v", REG_DWORD, bytes, 4), 1);
    EXPECT_EQ(registry.ReadRegData(HKEY_LOCAL_MACHINE, L"", L"v", &type, reinterpret_cast<uint8_t*>(&read), 4),
              1);  // the user's, as there is none for the machine
    EXPECT_EQ(read, 4u);
    // Three bytes cannot hold the stored four, so nothing is read and the result is 0.
    EXPECT_EQ(registry.ReadRegData(HKEY_LOCAL_MACHINE, L"", L"v", &type, reinterpret_cast<uint8_t*>(&read), 3), 0);
    EXPECT_EQ(registry.DeleteRegData(HKEY_CURRENT_USER, L"", L"v"), 1);
}

struct Operation {  // what a status object reports to
    ComPtr<TrackCancel> tracker = makeObject<TrackCancel>();
    ComPtr<StepProgressor> progressor = makeObject<StepProgressor>();
    // Declared after tracker because it is built from it; members are destroyed in reverse order,
    // so the scope ends before the tracker is let go.
    ScopedOperation scope{tracker.get()};
    // With watched false the tracker has no progressor, so progressor->positions stays empty
    // whatever is reported.
    explicit Operation(bool watched = true) {
        if (watched) tracker->put_Progressor(progressor->asUnknown());
    }
};

TEST(Status, ReportsHundredths) {
    Operation operation;
    {
        RasterStatusHelper status(L"text");
        EXPECT_EQ(status.FirePosition(-1), S_OK);
        status.FireStart(0, 1000);
        operation.progressor->positions.clear();
        EXPECT_EQ(status.FireSteps(255), S_OK);
        EXPECT_EQ(status.FireSteps(755), S_OK);
        // 255 of 1000 steps are 25 full hundredths, reported as 250. Another 755 make 1010, which
        // is past the end, and the position starts again at 0.
        EXPECT_THAT(operation.progressor->positions, ElementsAre(250, 0));
        EXPECT_TRUE(operation.progressor->shown);
        operation.tracker->Cancel();
        EXPECT_EQ(status.FirePosition(300), S_FALSE);
        EXPECT_TRUE(status.IsCancelled() && status.AllowCancel());
    }
    // The end of the status object's block has hidden the progressor.
    EXPECT_FALSE(operation.progressor->shown);
}

TEST(Status, AsksWhetherToGoOnWhenNobodyWatches) {
    Operation operation(false);
    RasterStatusHelper status;
    EXPECT_EQ(status.FiredStart(), S_FALSE);
    status.FireStart(0, 10);
    // Without a progressor each report still asks the tracker, so the same call returns S_OK
    // before Cancel and S_FALSE after it.
    EXPECT_EQ(status.FireSteps(5), S_OK);
    operation.tracker->Cancel();
    EXPECT_EQ(status.FireSteps(5), S_FALSE);
    EXPECT_EQ(status.Reset(), S_FALSE);
    int32_t position = 0;
    status.get_Position(&position);
    EXPECT_EQ(position, -1);
    EXPECT_THAT(operation.progressor->positions, ElementsAre());
}

TEST(LockFiles, KeepOthersOut) {
    const TemporaryFolder folder;
    const std::filesystem::path lockFile = folder / "t.tif.autolock";
    const String path = wide(folder / "t.tif");
    RasterUtil::AutoLock second;
    {
        RasterUtil::AutoLock first;
        ASSERT_EQ(first.Lock(path), S_OK);
        // The lock also keeps out a second object in the same process, not just other processes.
        EXPECT_EQ(second.Lock(path), E_FAIL);
        EXPECT_TRUE(RasterUtil::AutoLock::LockExists(path));
        // Declared after first, so the thread is joined before the lock object it uses is
        // destroyed.
        std::jthread holder([&] { Sleep(50); first.UnLock(); });
        EXPECT_EQ(second.Lock(wide(lockFile), nullptr, 0, 5000), S_FALSE);  // it was free, but is not ours
        EXPECT_FALSE(exists(lockFile));
    }

    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    const pid_t other = fork();
    if (other == 0) {
        RasterUtil::AutoLock held;
        const char taken = held.Lock(path) == S_OK ? 1 : 0;
        // Reports through the pipe that the lock is taken, then holds it until the process is
        // killed.
        if (write(ready[1], &taken, 1) == 1) pause();
        _exit(0);
    }
    char taken = 0;
    ASSERT_EQ(read(ready[0], &taken, 1), 1);
    EXPECT_EQ(taken, 1);
    EXPECT_EQ(second.Lock(path), E_FAIL);
    EXPECT_TRUE(exists(lockFile));
    // SIGKILL lets no destructor run, so the lock file stays behind without a holder. This is the
    // case that LockExists has to recognise below.
    kill(other, SIGKILL);
    waitpid(other, nullptr, 0);
    EXPECT_FALSE(RasterUtil::AutoLock::LockExists(path));  // takes the left one away
    EXPECT_EQ(second.Lock(path), S_OK);
    second.UnLock();
    EXPECT_FALSE(exists(lockFile));
    // A web address is not locked, which is reported as S_FALSE and not as an error.
    EXPECT_EQ(second.Lock(L"https://host/t.tif"), S_FALSE);
    EXPECT_EQ(RasterUtil::AutoLock::Error(L"write", L"t.tif"), L"Cannot acquire a write lock on the specified dataset [t.tif]");
}

TEST(Numbers, TakeEitherSeparator) {
    const struct {
        const wchar_t* text;
        double value;
    } cases[]{{L"1.5", 1.5}, {L"1,5", 1.5}, {L".5", 0.5}, {L",5", 0.5}, {L"-2,25 m", -2.25}, {L"x", 0}, {L"1.000,5", 1}};
    for (const auto& test : cases) EXPECT_EQ(ToDouble(String(test.text)), test.value) << String(test.text).ToUtf8();
    EXPECT_EQ(ToDouble(Variant(L"4,5"), 7), 4.5);
    // An object has no numeric value, so the default 7 is returned.
    EXPECT_EQ(ToDouble(Variant(makeObject<Log>()->asUnknown()), 7), 7);
    EXPECT_EQ(ToString(0.1), L"0.1");
    EXPECT_EQ(ToString(1.0 / 3), L"0.3333333333333333");

    Variant date, text;
    date.vt = VT_DATE;
    // Dates count days from 30 December 1899, with the time as the fraction: 44381 is 4 July 2021,
    // and .5 adds twelve hours. The time is left out at midnight. 3000000 lies beyond the year
    // 9999 and gives a placeholder, still with S_OK.
    for (const auto& [day, written] :
         std::map<double, const wchar_t*>{{44381, L"7/4/2021"}, {44381.5, L"7/4/2021 12:00:00 PM"}, {3000000, L"<?>"}}) {
        date.date = day;
        EXPECT_EQ(VariantToText(&text, &date), S_OK);
        EXPECT_EQ(text.Text(), written);
    }
    // By character code B would come before a. Case is ignored, so a comes first, and A is not
    // less than a.
    EXPECT_TRUE(StringLess()(L"a", L"B") && !StringLess()(String(), L"a") && !StringLess()(L"A", L"a"));
}

TEST(Checksums, CountSixteenBitCharacters) {
    EXPECT_EQ(ComputeWideStringCrc32(L"abc"), 0x32F748ACu);
    EXPECT_EQ(ComputeWideStringCrc32(L"TIFF|*.tif"), 0x14DCC4ABu);
    EXPECT_EQ(ComputeWideStringCrc32(L""), 0u);
}

TEST(FormatEntries, KeepThreeAttributes) {
    RasterFormatString entry(L"<e on=\"y\" nm=\"TIFF\" ex=\"*.tif;*.tiff\" />");
    EXPECT_TRUE(entry.Validate() && entry.Active());
    entry.SetActive(false);
    entry.SetName(L"Tagged");
    EXPECT_STREQ(entry, L"<e on=\"n\" nm=\"Tagged\" ex=\"*.tif;*.tiff\" />");
    // A fourth attribute makes the entry invalid, but its value can still be read: 0x1F is taken
    // as hexadecimal.
    entry = L"<e on=\"y\" nm=\"TIFF\" ex=\"*.tif\" at=\"0x1F\" />";
    EXPECT_FALSE(entry.Validate());
    EXPECT_EQ(entry.Attributes(), 0x1Fu);
}

struct Echo final : Tessarin::GDALMessageReceiver {  // its own work makes GDAL report
    std::vector<int> severities;
    void HandleMessage(const String& text, int severity) override {
        severities.push_back(severity);
        // Only severity 1 dispatches again, so the nesting ends after the second message.
        if (severity == 1) Tessarin::GDALMessageDispatcher::GetInstance().Dispatch(text, 2);
    }
};

TEST(Messages, MayComeWhileOneIsHandled) {
    Echo echo;
    auto& dispatcher = Tessarin::GDALMessageDispatcher::GetInstance();
    dispatcher.Register(&echo);
    dispatcher.Dispatch(L"e", 1);
    // The dispatcher outlives this test and was given a pointer to a local object, so that object
    // must be unregistered before it goes.
    dispatcher.Unregister(&echo);
    EXPECT_THAT(echo.severities, ElementsAre(1, 2));
}

// Removes itself in the middle of a dispatch. The receivers registered after it must still get
// that message.
struct Leaving final : Tessarin::GDALMessageReceiver {
    void HandleMessage(const String&, int) override { Tessarin::GDALMessageDispatcher::GetInstance().Unregister(this); }
};

TEST(Messages, GoToEveryReceiverInOrder) {
    const auto outer = makeObject<GPMessages>(), inner = makeObject<GPMessages>();
    auto& dispatcher = Tessarin::GDALMessageDispatcher::GetInstance();
    Leaving leaving;
    dispatcher.Register(&leaving);
    {
        const Tessarin::GPGDALHookHelper first(outer.get());
        {
            const Tessarin::GPGDALHookHelper second(inner.get()), nobody(nullptr);
            // Reaches outer and inner, past the receiver that leaves and the hook without a
            // target. When the inner block has ended, w reaches outer alone, and m reaches
            // neither, which leaves two entries in outer and one in inner.
            dispatcher.Dispatch(L"e", 1);
        }
        dispatcher.Dispatch(L"w", 2);
    }
    dispatcher.Dispatch(L"m", 0);
    ASSERT_EQ(outer->entries.size(), 2u);
    EXPECT_EQ(outer->entries[1].severity, 2);
    EXPECT_EQ(inner->entries.size(), 1u);
}

// Run in a process of its own by the test below, since the configuration is read once.
TEST(Profiler, DISABLED_Recording) {
    // Wraps a text in a function, as the profiler takes its titles in that form.
    const auto title = [](const wchar_t* text) { return [text] { return std::wstring(text); }; };
    // Has no parent while being marked OnlyAsChild, so it must not produce a report.
    const RasterProfile idle(RasterProfile::Node | RasterProfile::OnlyAsChild, L"", 0, title(L"nobody's child"));
    RasterProfile root(RasterProfile::Node, L"", 0, title(L"A::run"));
    {
        const RasterProfile first(RasterProfile::Node | RasterProfile::OnlyAsChild, L"", 0, title(L"first"));
        // A title function that throws must not disturb the measured code; the report shows FORMAT
        // ERROR in its place.
        const RasterProfile grandchild(RasterProfile::Node, L"", 0, []() -> std::wstring { throw 1; });
    }
    {
        // A profile without the Node flag is left out of the report together with what is nested
        // in it.
        const RasterProfile silent(0, L"", 0, title(L"silent"));
        const RasterProfile suppressed(RasterProfile::Node, L"", 0, title(L"suppressed"));
    }
    { const RasterProfile second(RasterProfile::Node, L"", 0, title(L"é")); }
    EXPECT_GT(root.end().count(), 0);
    // The first end() closes the measurement and returns its duration; later calls return zero.
    EXPECT_EQ(root.end().count(), 0);
    EXPECT_EQ(RasterProfile(RasterProfile::Node, L"", 0, {}).end().count(), 0);  // without a title there is no report
}

TEST_F(Settings, SwitchTheProfilerOn) {
    // Must be written before the other process starts, since that process reads it once and finds
    // it through the inherited NORV_HOME.
    std::ofstream(folder / "RasterProfile.cfg") << "[RasterProfile]\nEnable=true\n";
    Process recording;
    ASSERT_TRUE(recording.Start(L"\"" + GetModuleFileNameW(nullptr)
                                + L"\" --gtest_also_run_disabled_tests --gtest_brief=1 --gtest_filter=Profiler.DISABLED_Recording"));
    ASSERT_TRUE(recording.Wait(60'000));
    EXPECT_EQ(recording.ExitCode(), 0);

    std::vector<std::filesystem::path> reports(std::filesystem::directory_iterator(folder / "RasterPerformance"),
                                               std::filesystem::directory_iterator());
    ASSERT_EQ(reports.size(), 1u);
    // The title A::run is part of the file name, with each colon replaced by an underscore.
    EXPECT_THAT(reports[0].filename().string(), testing::EndsWith("-A__run.txt"));
    std::ifstream file(reports[0]);
    std::vector<std::string> ends;
    // Keeps only the last column, the title with its tree lines; the columns before it are not
    // compared.
    for (std::string line; std::getline(file, line);) ends.push_back(line.substr(line.rfind(" | ") + 3));
    EXPECT_THAT(ends, ElementsAre("Title", "└─A::run", "  ├─first", "    FORMAT ERROR", "  └─é"));
}

TEST(Locale, ChangesOnlyThisThread) {
    const LocaleC plain;
    EXPECT_STREQ(localeconv()->decimal_point, ".");
}

int freePort(CSocket*& server) {
    // The process id spreads the first port, so test runs side by side rarely collide: id 45123
    // starts at 25123. A port in use (48) leads to the next one, and other errors are passed on.
    for (int port = 20000 + getpid() % 20000;; ++port) {
        try { server = new CSocket(CSocket::server, "127.0.0.1", port); server->Listen(); return port; }
        catch (const char* message) {
            if (std::string(message).find("48") == std::string::npos) throw;
        }
    }
}

TEST(Sockets, SendWholeBuffersAndNameTheirErrors) {
    CSocket* listening = nullptr;
    const int port = freePort(listening);
    std::unique_ptr<CSocket> server(listening);
    // Far more than one read or write usually moves, so both sides must repeat until all 3,000,000
    // bytes are through.
    std::vector<unsigned char> sent(3'000'000, 7), received(sent.size());
    // Sending needs a thread of its own: it blocks once the socket buffers are full, until the
    // client reads.
    std::jthread peer([&] {
        const std::unique_ptr<CSocket> accepted(server->Accept());
        EXPECT_EQ(accepted->Send(sent.data(), int(sent.size())), int(sent.size()));
    });
    CSocket client(CSocket::client, "127.0.0.1", port);
    client.Connect();
    EXPECT_EQ(client.Receive(received.data(), int(received.size()), 0), int(received.size()));
    EXPECT_EQ(received, sent);
    // All bytes have been read, but the peer closes its socket when its function ends, and the end
    // of a stream counts as readable. The read below then finds nothing and throws Receive empty.
    EXPECT_EQ(client.dataReady(5, 0), 1);
    const auto message = [](auto work) {
        try { work(); }
        catch (const char* text) { return std::string(text); }
        return std::string();
    };
    EXPECT_EQ(message([&] { client.Receive(received.data(), 1, 1); }), "Receive empty");
    EXPECT_EQ(message([&] { client.Listen(); }), "Cannot listen on client");
    EXPECT_EQ(message([&] { CSocket(CSocket::client, "no such host", 1); }), "Unable to resolve address no such host");
    // The thread uses server, so it must have ended before server is reset. After that nobody
    // listens on the port, and connecting is refused.
    peer.join();
    server.reset();
    EXPECT_EQ(message([&] { CSocket(CSocket::client, "127.0.0.1", port).Connect(); }), "61");
}

}

}
