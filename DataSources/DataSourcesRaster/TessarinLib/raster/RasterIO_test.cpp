/*
 * Tests RasterIO against a stream in memory: one test compares the written bytes with a literal,
 * the others read back what a writer or a handmade byte list left there. A writer, constructed
 * with 1, starts with InitCheck and adds records under ascending ids; its end record is in the
 * stream once it has gone out of scope, hence the inner blocks. A reader, constructed with 0, has
 * to start at the same position and moves forward past records with lower ids.
 */
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "raster/RasterIO.h"

inline namespace tessarin {

using namespace testing_support;
using testing::ElementsAre;

namespace {

constexpr int32_t magic = 4711;

struct RasterIOTest : testing::Test {
    ComPtr<IMemoryBlobStream> stream;
    RasterIOTest() { HxCreateInstance(CLSID_MemoryBlobStream, stream); }

    std::vector<uint8_t> bytes() {
        void* data = nullptr;
        int32_t size = 0;
        stream->GetMemory(&data, &size);
        return {static_cast<uint8_t*>(data), static_cast<uint8_t*>(data) + size};
    }
    // Moves by 0 from the current position (origin 1), which leaves the stream where it is and
    // reports the offset.
    uint64_t position() {
        uint64_t result = 0;
        stream->Seek(0, 1, &result);
        return result;
    }
    // EndsWithDamagedStreams reads right after this without rewind, so it relies on the position
    // being at the start of the new content.
    void fill(const std::vector<uint8_t>& content) { stream->ImportMemory(content.data(), int32_t(content.size())); }
    void rewind() { stream->Seek(0, 0, nullptr); }
};

}

TEST_F(RasterIOTest, WritesTaggedRecords) {
    {
        RasterIO writer(stream.get(), 1);
        // Four different bytes make the byte order visible: the value is expected as 4, 3, 2, 1,
        // lowest byte first.
        EXPECT_TRUE(writer.InitCheck(0x01020304));
        EXPECT_TRUE(writer.Write(1, int16_t(-2)));
        EXPECT_TRUE(writer.Write(2, L"a\U0001F600"));
        EXPECT_TRUE(writer.WriteObj(3, nullptr));
    }
    // After the magic and four zero bytes, a record is an id, a length and the data. The string
    // takes 8 bytes: one unit for the letter, two for the surrogate pair, one for the terminating
    // zero. An object has length -1, followed here by 16 zero bytes for null. The last eight bytes
    // are the end record, for which the test makes no call.
    EXPECT_THAT(bytes(), ElementsAre(4, 3, 2, 1, 0, 0, 0, 0,                                      //
                                     1, 0, 0, 0, 2, 0, 0, 0, 0xFE, 0xFF,                          //
                                     2, 0, 0, 0, 8, 0, 0, 0, 'a', 0, 0x3D, 0xD8, 0x00, 0xDE, 0, 0,  // 16-bit units
                                     3, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                                     0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF));
}

TEST_F(RasterIOTest, FindsRecordsAmongOthers) {
    {
        RasterIO writer(stream.get(), 1);
        writer.InitCheck(magic);
        writer.Write(1, 11);
        writer.Write(2, 2.5);
        writer.WriteObj(3, makePnt(7, 8).get());
        const double list[] = {1, 2, 3};
        writer.Write(5, list, 3);
        writer.WriteObj(6, makePnt(3, 4).get());
    }
    const uint64_t end = position();
    stream->Write("next", 4, nullptr);
    rewind();
    {
        RasterIO reader(stream.get(), 0);
        ASSERT_TRUE(reader.InitCheck(magic));
        int32_t number = 0;
        EXPECT_TRUE(reader.Read(1, &number));
        EXPECT_EQ(number, 11);
        EXPECT_FALSE(reader.Read(4, &number)) << "absent: records 2 and 3 are passed over";
        double list[3] = {};
        // The search for 4 must stop before record 5, the first one with a higher id, or this read
        // would find nothing.
        EXPECT_TRUE(reader.Read(5, list, 3));
        EXPECT_THAT(list, ElementsAre(1, 2, 3));
        ComPtr<IUnknown> object;
        EXPECT_TRUE(reader.ReadObj(6, &object));
        double x = 0;
        query<IPnt>(object)->get_X(&x);
        EXPECT_EQ(x, 3);
    }
    EXPECT_EQ(position(), end) << "behind the end record";
}

TEST_F(RasterIOTest, ChecksWhatItReads) {
    {
        RasterIO writer(stream.get(), 1);
        writer.InitCheck(magic);
        writer.Write(1, L"four");
        writer.Write(2, 7);
        writer.Write(3, uint8_t(9));
        writer.WriteObj(4, nullptr);
        writer.Write(5, static_cast<const wchar_t*>(nullptr));
    }
    rewind();
    RasterIO reader(stream.get(), 0);
    EXPECT_FALSE(reader.InitCheck(magic + 1));
    EXPECT_EQ(position(), 0u) << "others may read the stream";
    ASSERT_TRUE(reader.InitCheck(magic));
    wchar_t text[5] = L"....";
    // The text needs 5 units with its terminating zero. A refused read leaves the buffer as it
    // was.
    EXPECT_FALSE(reader.Read(1, text, 4));
    EXPECT_EQ(reader.GetLastResult(), E_UNEXPECTED);
    EXPECT_STREQ(text, L"....");
    int16_t small = 5;
    EXPECT_FALSE(reader.Read(2, &small));
    EXPECT_EQ(reader.GetLastResult(), E_UNEXPECTED);
    int32_t number = 0;
    EXPECT_TRUE(reader.Read(2, &number)) << "still there for a reader with room for it";
    EXPECT_EQ(number, 7);
    number = 0;
    EXPECT_TRUE(reader.Read(3, &number));
    EXPECT_EQ(number, 9);
    EXPECT_FALSE(reader.Read(4, &number)) << "an object is no number";
    EXPECT_TRUE(reader.Read(5, text, 5));
    EXPECT_STREQ(text, L"");
}

TEST_F(RasterIOTest, EndsWithDamagedStreams) {
    // The magic in stream order, 103 + 18 * 256 = 4711, and the four zero bytes after it:
    // InitCheck accepts the stream, and the damage is left for Read to meet.
    const std::vector<uint8_t> start = {103, 18, 0, 0, 0, 0, 0, 0};
    const std::vector<std::vector<uint8_t>> records = {
        {1, 0, 0, 0},                                                    // cut header
        {1, 0, 0, 0, 0xF0, 0xFF, 0xFF, 0x7F, 5},                         // 2 GB that are not there
        {1, 0, 0, 0, 0xFE, 0xFF, 0xFF, 0xFF, 1, 2, 3, 4},                // length -2
        {0, 0, 0, 0, 4, 0, 0, 0, 1, 2, 3, 4},                            // id 0
        // There is no such class, and its data look like records.
        {1, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16,
         0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2, 0, 0, 0, 4, 0, 0, 0, 1, 2, 3, 4},
    };
    for (const auto& record : records) {
        auto content = start;
        content.insert(content.end(), record.begin(), record.end());
        fill(content);
        RasterIO reader(stream.get(), 0);
        ASSERT_TRUE(reader.InitCheck(magic));
        int32_t number = 0;
        EXPECT_FALSE(reader.Read(2, &number));
        EXPECT_FALSE(reader.Read(2, &number)) << "nor in what follows";
        EXPECT_EQ(reader.End(), 1);
    }
}

}
