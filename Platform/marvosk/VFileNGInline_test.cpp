/*
 * The tests drive a record file through its public methods against a real bundle in a temporary
 * folder, checking returned bytes, lengths and error codes. Each test of the fixture starts with
 * three empty records, held open for writing by `file`. From there a test either closes and
 * reopens that object or puts further objects on the same or another path. Changing the access
 * mode needs Close before Open.
 */
#include <ctime>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>
#include "Modules/testing/testing.h"
#include "platform.h"

inline namespace tessarin {

namespace {

// The buffer has 8 spare bytes filled with '?', so a length that is too large shows up in the
// comparison. If a successful read left length at -1, substr would return the whole padded buffer.
// An empty record gives "" and a refused read "failed", which keeps the two apart.
std::string read(VFileNGInline& file, int32_t number) {
    std::string bytes(size_t(file.GetRecordLength(number)) + 8, '?');
    int32_t length = -1;
    return file.ReadRecord(number, bytes.data(), int32_t(bytes.size()), &length) ? bytes.substr(0, size_t(length)) : "failed";
}
bool write(VFileNGInline& file, int32_t number, const std::string& bytes) {
    return file.UpdateRecord(number, bytes.data(), int32_t(bytes.size()));
}

struct RecordFile : testing::Test {
    testing_support::TemporaryFolder folder;
    const std::filesystem::path path = folder / "R0000C0000.bundle";
    VFileNGInline file{String(path.c_str())};
    void SetUp() override { ASSERT_TRUE(file.Create(1, false, 5, false, 3)); }
};

TEST_F(RecordFile, KeepsRecordsOverChangesCompactionAndReopening) {
    EXPECT_TRUE(write(file, 1, "first") && write(file, 3, std::string(100000, 'x')) && write(file, 1, "longer than before"));
    EXPECT_TRUE(file.UpdateRecord(3, nullptr, 0));
    EXPECT_EQ(read(file, 1), "longer than before");
    EXPECT_EQ(read(file, 2), "");
    EXPECT_EQ(file.GetRecordLength(3), 0);
    EXPECT_FALSE(write(file, 4, "outside"));
    EXPECT_EQ(read(file, 0), "failed");
    // Record 3 is already empty here, but its 100000 old bytes still count in the file size until
    // compaction removes them.
    const auto before = std::filesystem::file_size(path);
    EXPECT_TRUE(file.CompactFile(true));
    EXPECT_LT(std::filesystem::file_size(path), before - 100000);
    EXPECT_TRUE(write(file, 2, "after"));
    file.Close(false);
    ASSERT_TRUE(file.Open(0, false));
    EXPECT_EQ(read(file, 1) + read(file, 2), "longer than beforeafter");
    EXPECT_FALSE(write(file, 1, "read only"));
    EXPECT_EQ(file.lastError(), 5);
}

// Whatever the last write left, the record before it is still complete.
TEST_F(RecordFile, FallsBackToTheOldRecordWhenTheNewOneIsDamaged) {
    ASSERT_TRUE(write(file, 1, "the old record") && write(file, 1, "the new record"));
    file.Close(false);
    std::fstream bytes(path, std::ios::in | std::ios::out | std::ios::binary);
    std::string content((std::istreambuf_iterator<char>(bytes)), {});
    // The stream iterators read through the buffer and leave no end-of-file state on the stream,
    // so this seek works. It is also needed between reading and writing. "torn" replaces the four
    // bytes "the ", so the length stays 14 and only the content is wrong.
    bytes.seekp(std::streamoff(content.find("the new")));
    bytes << "torn";
    bytes.close();
    ASSERT_TRUE(file.Open(0, false));
    EXPECT_EQ(read(file, 1), "the old record");
}

TEST_F(RecordFile, ReadersSeeWhatAWriterDoes) {
    VFileNGInline reader{String(path.c_str())};
    ASSERT_TRUE(write(file, 1, "first") && reader.Open(0, false));
    EXPECT_EQ(read(reader, 1), "first");
    EXPECT_TRUE(write(file, 1, "changed"));
    // The reader is not reopened between these steps: it has to notice both an update and a
    // compacted file by itself.
    EXPECT_EQ(read(reader, 1), "changed");
    EXPECT_TRUE(file.CompactFile(true) && write(file, 1, "after compaction"));
    EXPECT_EQ(read(reader, 1), "after compaction");
    EXPECT_TRUE(file.DeleteFileW());
    EXPECT_EQ(read(reader, 1), "after compaction") << "nothing took its place";
}

TEST_F(RecordFile, TellsWhyItCannotOpen) {
    VFileNGInline second{String(path.c_str())}, missing{String((folder / "none").c_str())};
    // The fixture's `file` still has the bundle open for writing, hence the sharing error, and the
    // file exists, hence 80 from Create.
    EXPECT_FALSE(second.Open(1, false));
    EXPECT_EQ(second.lastError(), 32);
    EXPECT_FALSE(second.Create(1, false, 5, false, 3));
    EXPECT_EQ(second.lastError(), 80);
    EXPECT_FALSE(missing.Open(0, false));
    EXPECT_EQ(missing.lastError(), 2);
    std::ofstream(folder / "short") << "NRVF";
    VFileNGInline damaged{String((folder / "short").c_str())};
    EXPECT_FALSE(damaged.Open(0, false));
}

TEST_F(RecordFile, MakesNoRoomForRecordsThatTheFileCannotHold) {
    // The explicit length 16 is needed because the literal contains zero bytes, at which a plain
    // conversion would stop.
    std::ofstream(folder / "boast", std::ios::binary) << std::string("NRVF\1\0\0\0\0\0\0\1\0\0\0\0", 16);
    VFileNGInline boast{String((folder / "boast").c_str())};
    const std::clock_t start = std::clock();
    EXPECT_FALSE(boast.Open(0, false));
    // Processor time is compared, not elapsed time, so a busy machine disturbs the limit of 50 ms
    // less.
    EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC / 20);
}

}

}
