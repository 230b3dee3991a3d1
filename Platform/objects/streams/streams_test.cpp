/*
 * Tests object streams, memory blobs, file streams, compression and document versions through
 * their interfaces. Objects are stored with a small registered class whose instances refer to each
 * other, which makes it easy to build shared references, circles and deep nesting. Stored bytes
 * are compared literally in one test and damaged systematically in another, so both the format and
 * its readers are covered. The file tests work in temporary folders, and one of them mounts a tiny
 * file system to fill it.
 */
#include <gmock/gmock.h>
#include <cstring>
#include <sys/mount.h>
#include "Modules/testing/testing.h"
#include "com/factory.h"
#include "halvex/text.h"
#include "objects/base/base.h"
#include "objects/streams/streams.h"

inline namespace tessarin {

namespace {

using testing_support::TemporaryFolder;

constexpr GUID CLSID_Node = "{22222222-0000-4000-8000-000000000001}"_guid;

// Refers to other nodes, itself included.
struct Node final : ComObject<Node, IPersistStream> {
    int32_t value = 0;
    std::vector<ComPtr<IUnknown>> others;
    HRESULT GetClassID(GUID* clsid) override { *clsid = CLSID_Node; return S_OK; }
    HRESULT IsDirty() override { return S_OK; }
    HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }
    HRESULT Save(IStream* stream, BOOL clearDirty) override {
        RETURN_IF_FAILED(HxStreamWrite(stream, value));
        // The count is a single byte, so a node can store at most 255 references. Load reads the
        // fields in this same order.
        RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(others.size())));
        for (const auto& other : others) RETURN_IF_FAILED(SaveObject(other.get(), stream, clearDirty));
        return S_OK;
    }
    HRESULT Load(IStream* stream) override {
        uint8_t count = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, value));
        RETURN_IF_FAILED(HxStreamRead(stream, count));
        // The elements must exist before the loop, because each object is loaded directly into its
        // place.
        others.resize(count);
        // In a circle this reaches a node whose own Load is still running, so the loader must
        // already know that node by its number.
        for (auto& other : others) RETURN_IF_FAILED(LoadObject(stream, other));
        return S_OK;
    }
};
const RegisterClass<Node> registration{CLSID_Node, L"Tests.Node"};

Node* asNode(const ComPtr<IUnknown>& object) { return dynamic_cast<Node*>(object.get()); }

ComPtr<IMemoryBlobStream> newBlob() {
    ComPtr<IMemoryBlobStream> blob;
    EXPECT_EQ(HxCreateInstance(CLSID_MemoryBlobStream, blob), S_OK);
    return blob;
}

// Returns a copy, because the pointer from GetMemory is valid only until the blob changes.
std::string content(IUnknown* stream) {
    void* data = nullptr;
    int32_t size = 0;
    query<IMemoryBlobStream>(stream)->GetMemory(&data, &size);
    return std::string(static_cast<char*>(data), size_t(size));
}

TEST(ObjectStreams, KeepSharedObjectsShared) {
    const auto root = makeObject<Node>(), shared = makeObject<Node>();
    shared->value = 5;
    // Positions 0 and 2 share one object, 1 is null, and 3 closes a circle back to the root.
    root->others = {shared->asUnknown(), nullptr, shared->asUnknown(), root->asUnknown()};

    // Sharing must survive both in an object stream and in a plain blob, which keeps no record of
    // objects itself.
    for (const bool plain : {false, true}) {
        ComPtr<IObjectStream> stream;
        ASSERT_EQ(CreateMemoryStream(nullptr, &stream, 1), S_OK);
        const auto blob = newBlob();
        IStream* target = plain ? static_cast<IStream*>(blob.get()) : stream.get();
        ASSERT_EQ(SaveObject(root->asUnknown(), target, 1), S_OK);
        // Reading this number back after the first object shows that loading stops exactly at the
        // end of a record.
        ASSERT_EQ(HxStreamWrite(target, int32_t(99)), S_OK);
        ASSERT_EQ(SaveObject(root->asUnknown(), target, 1), S_OK);  // the second outermost call is independent of the first
        target->Seek(0, 0, nullptr);

        ComPtr<IUnknown> loaded;
        ASSERT_EQ(LoadObject(target, loaded), S_OK);
        const Node* node = asNode(loaded);
        ASSERT_TRUE(node && node->others.size() == 4);
        EXPECT_EQ(asNode(node->others[0])->value, 5);
        EXPECT_TRUE(node->others[0].get() == node->others[2].get() && !node->others[1] && node->others[3].get() == loaded.get());
        int32_t between = 0;
        EXPECT_TRUE(SUCCEEDED(HxStreamRead(target, between)) && between == 99);
        ComPtr<IUnknown> second;
        EXPECT_EQ(LoadObject(target, second), S_OK);
        asNode(second)->others.clear();  // a circle of references is never freed by itself
        // Both records are used up, so not even the first byte of a third one can be read.
        EXPECT_EQ(LoadObject(target, second), E_FAIL);
        asNode(loaded)->others.clear();
    }
    root->others.clear();
}

TEST(ObjectStreams, RefuseWhatTheyCannotStoreOrRead) {
    const auto blob = newBlob();
    EXPECT_EQ(SaveObject(blob.get(), nullptr, 0), E_INVALIDARG);
    ComPtr<IObjectStream> empty;
    ASSERT_EQ(HxCreateInstance(CLSID_ObjectStream, empty), S_OK);
    EXPECT_EQ(empty->Write("a", 1, nullptr), E_UNEXPECTED);
    EXPECT_FALSE(query<IMemoryBlobStream>(empty));
    EXPECT_EQ(SaveObject(empty.get(), blob.get(), 0), E_NOINTERFACE);

    ComPtr<Node> deep = makeObject<Node>();
    // Each round wraps the chain in one more node: 251 nodes in the end, beyond the limit of 200.
    for (int i = 0; i < 250; ++i) {
        ComPtr<Node> outer = makeObject<Node>();
        outer->others = {deep->asUnknown()};
        deep = outer;
    }
    EXPECT_EQ(SaveObject(deep->asUnknown(), blob.get(), 0), E_FAIL);
}

TEST(ObjectStreams, SurviveDamagedBytes) {
    const auto root = makeObject<Node>();
    root->others = {makeObject<Node>()->asUnknown()};
    const auto original = newBlob();
    ASSERT_EQ(SaveObject(root->asUnknown(), original.get(), 0), S_OK);
    Variant text(L"some text"), array;
    const SAFEARRAYBOUND bound{3, 0};
    array.parray = SafeArrayCreate(VT_VARIANT, 1, &bound);
    array.vt = VT_ARRAY | VT_VARIANT;
    // Only the middle one of the three elements is set, so the array also stores empty variants.
    int32_t index = 1;
    SafeArrayPutElement(array.parray, &index, &text);
    ASSERT_EQ(HxStreamWrite(original.get(), array), S_OK);

    const std::string bytes = content(original.get());
    const auto load = [](const std::string& damaged) {
        const auto blob = newBlob();
        blob->ImportMemory(damaged.data(), int32_t(damaged.size()));
        ComPtr<IUnknown> object;
        Variant value;
        const HRESULT hr = LoadObject(blob.get(), object);
        return FAILED(hr) ? hr : HxStreamRead(blob.get(), value);
    };
    // The intact bytes must load first; otherwise the failures below would prove nothing about the
    // damage.
    ASSERT_EQ(load(bytes), S_OK);
    // Every shorter prefix must fail, so the readers may not accept a missing last byte either.
    for (size_t length = 0; length < bytes.size(); ++length) EXPECT_TRUE(FAILED(load(bytes.substr(0, length)))) << length;
    for (size_t i = 0; i < bytes.size(); ++i) {
        // The masks change values slightly and drastically: 0x01 turns a count of 3 into 2, while
        // 0x80 in the top byte of a 32-bit count makes it negative.
        for (const int bits : {0x01, 0x40, 0x80, 0xFF}) {
            std::string damaged = bytes;
            damaged[i] = char(damaged[i] ^ bits);
            load(damaged);  // fails or reads something else, but ends
        }
    }
    std::string nested;  // arrays in arrays without end
    // The explicit length 14 is needed because the bytes contain zeros. Without a limit on
    // nesting, reading 100,000 levels recursively could exhaust the stack.
    for (int i = 0; i < 100'000; ++i) nested.append("\x0C\x20\1\0\0\0\1\0\0\0\0\0\0\0", 14);
    const auto blob = newBlob();
    blob->ImportMemory(nested.data(), int32_t(nested.size()));
    Variant value;
    EXPECT_EQ(HxStreamRead(blob.get(), value), E_FAIL);
}

TEST(Streams, StoreValuesLittleEndianInTheirSize) {
    const auto blob = newBlob();
    HxStreamWrite(blob.get(), int16_t(-2));
    HxStreamWrite(blob.get(), "{01020304-0506-0708-090A-0B0C0D0E0F10}"_guid);
    HxStreamWrite(blob.get(), String(L"a\U0001F5FA"));
    HxStreamWrite(blob.get(), String());
    HxStreamWrite(blob.get(), Variant(L"b"));
    // The 40 bytes are 2 for the number, 16 for the GUID, 10 for the text, 4 for the null string
    // and 8 for the variant. The text has length 3 because the character beyond 16 bits is stored
    // as two UTF-16 units; a null string has length -1.
    EXPECT_EQ(content(blob.get()), std::string("\xFE\xFF"
                                               "\4\3\2\1\6\5\x8\7\x9\xA\xB\xC\xD\xE\xF\x10"
                                               "\3\0\0\0a\0\x3D\xD8\xFA\xDD"
                                               "\xFF\xFF\xFF\xFF"
                                               "\x8\0\1\0\0\0b\0",
                                               40));
    // Skips the number and the GUID, 2 + 16 bytes.
    blob->Seek(18, 0, nullptr);
    String text, null(L"x");
    EXPECT_TRUE(SUCCEEDED(HxStreamRead(blob.get(), text)) && text == L"a\U0001F5FA" && SUCCEEDED(HxStreamRead(blob.get(), null))
                && null.IsNull());
    // Only the variant is left: 40 - 18 - 10 - 4.
    EXPECT_EQ(HxStreamLeft(blob.get()), 8u);
}

TEST(Streams, MemoryGrowsAndShares) {
    const auto blob = newBlob();
    // Writing beyond the end fills the gap with zeros.
    blob->Seek(3, 0, nullptr);
    blob->Write("x", 1, nullptr);
    EXPECT_EQ(content(blob.get()), std::string("\0\0\0x", 4));
    // The blob has 4 bytes, so this would be position -1.
    EXPECT_EQ(blob->Seek(-5, 2, nullptr), E_INVALIDARG);
    blob->Seek(INT32_MAX, 0, nullptr);
    EXPECT_EQ(blob->Write("x", 1, nullptr), STG_E_MEDIUMFULL);
    char byte = 0;
    // Starts at 9 to show that Read stores 0 when it is beyond the end, which is not an error.
    uint32_t read = 9;
    EXPECT_TRUE(blob->Read(&byte, 1, &read) == S_OK && read == 0);

    Variant bytes;
    const auto other = newBlob();
    ASSERT_EQ(query<IBlobBytes>(blob)->Export(bytes.Out()), S_OK);
    ASSERT_EQ(query<IBlobBytes>(other)->Import(&bytes), S_OK);
    VARIANT_BOOL equal = VARIANT_FALSE;
    // Import has put the other blob's position at 0, while this one was moved far beyond its end;
    // only the content may count.
    query<IClone>(blob)->IsEqual(query<IClone>(other).get(), &equal);
    EXPECT_EQ(equal, VARIANT_TRUE);

    // Writing starts at position 0, so the five decoded bytes cover the four imported ones.
    EXPECT_EQ(StrmUtil::DecodeStreamFromBase64(L"SGVs\nbG8=", other.get()), S_OK);
    EXPECT_EQ(content(other.get()), "Hello");
    // In order: one digit left over, a digit after padding, a foreign character, and two padding
    // signs where only one fits.
    for (const wchar_t* bad : {L"SGVsb", L"SG=s", L"S*Vs", L"SGVsbG8=="})
        EXPECT_EQ(StrmUtil::DecodeStreamFromBase64(bad, other.get()), E_INVALIDARG);
    EXPECT_EQ(content(other.get()), "Hello");
}

// Returns the stream even if opening failed as expected; such callers just drop it.
ComPtr<IStream> openFile(const std::filesystem::path& path, int32_t mode, HRESULT expected = S_OK) {
    ComPtr<IFileStream> file;
    EXPECT_EQ(HxCreateInstance(CLSID_FileStream, file), S_OK);
    EXPECT_EQ(file->Open(BString(String816(path.native())), mode), expected);
    return query<IStream>(file);
}

TEST(FileStreams, WriteReadAndReplace) {
    const TemporaryFolder folder;
    const auto path = folder / "a.bin";
    openFile(path, 1, STG_E_FILENOTFOUND);
    openFile(folder.path(), 1, STG_E_ACCESSDENIED);
    const std::string part(100'000, 'p');
    {
        // The block releases the last reference and so closes the file before its size is checked.
        const auto stream = openFile(path, 2);
        for (int i = 0; i < 30; ++i) ASSERT_EQ(HxStreamWrite(stream.get(), part.data(), uint32_t(part.size())), S_OK);
        // Overwrites one byte near the start; the file must keep its full length.
        stream->Seek(2, 0, nullptr);
        HxStreamWrite(stream.get(), uint8_t('x'));
    }
    struct stat status;
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_size, 3'000'000);
    // st_blocks counts units of 512 bytes. Space reserved in advance may not stay allocated after
    // closing, apart from a margin of 100,000 bytes.
    EXPECT_LE(status.st_blocks * 512, 3'100'000);
    const auto stream = openFile(path, 1);
    char first[4]{};
    ASSERT_EQ(HxStreamRead(stream.get(), first, 3, nullptr), S_OK);
    EXPECT_STREQ(first, "ppx");
    EXPECT_EQ(HxStreamLeft(stream.get()), 2'999'997u);
    // The returned stream is dropped at once, so the file is replaced by an empty one.
    openFile(path, 2);
    EXPECT_EQ(std::filesystem::file_size(path), 0u);
}

TEST(FileStreams, FullDiskFailsTheWrite) {
    const TemporaryFolder folder;
    if (mount("tmpfs", folder.path().c_str(), "tmpfs", 0, "size=64k") != 0) GTEST_SKIP() << "needs the right to mount";
    {
        const auto stream = openFile(folder / "a.bin", 2);
        const std::string page(4096, 'p');
        HRESULT hr = S_OK;
        // Counts successful writes only; the limit of 100 ends the loop even if the disk never
        // reports that it is full.
        int pages = 0;
        while (SUCCEEDED(hr) && pages < 100) pages += SUCCEEDED(hr = HxStreamWrite(stream.get(), page.data(), 4096));
        EXPECT_EQ(hr, STG_E_MEDIUMFULL);
        // 64 KiB hold 16 pages of 4096 bytes. Reserving space may cost at most two of them.
        EXPECT_GE(pages, 14);
    }
    // The stream must be closed by now, since a file system with an open file cannot be unmounted.
    umount(folder.path().c_str());
}

TEST(Compression, ComesBackAndRefusesDamage) {
    ComPtr<IZlibCompression> zlib;
    ASSERT_EQ(HxCreateInstance(CLSID_ZlibCompression, zlib), S_OK);
    std::vector<uint8_t> source(1000, 7), packed(2000), back(1000);
    int32_t packedSize = 2000, size = 1000;
    ASSERT_EQ(zlib->Compress(source.data(), 1000, packed.data(), &packedSize), S_OK);
    ASSERT_EQ(zlib->Uncompress(packed.data(), packedSize, back.data(), &size), S_OK);
    EXPECT_EQ(back, source);
    // One byte less than the 1000 that the data needs.
    size = 999;
    EXPECT_EQ(zlib->Uncompress(packed.data(), packedSize, back.data(), &size), E_FAIL);
}

TEST(Versions, ComeFromTheTable) {
    const int16_t table[]{-1, -1, -1, -1, 3, 4};
    // The version is an index into the table; 9 is beyond its six entries and gets the last one,
    // 4.
    const struct { int version, record; } cases[]{{0, -1}, {4, 3}, {5, 4}, {9, 4}};
    for (const auto& test : cases) EXPECT_EQ(HxStreamGetSaveVersion(norvVeltisVersion(test.version), 6, table), test.record);
    ComPtr<IObjectStream> stream;
    CreateMemoryStream(nullptr, &stream, 1);
    stream->put_DocumentVersion(norvVeltisVersion(4));
    EXPECT_EQ(HxStreamGetDocumentVersion(stream.get()), 4);
    // A plain blob carries no document version, so the newest is assumed.
    EXPECT_EQ(HxStreamGetDocumentVersion(newBlob().get()), norvVeltisVersionNewest);
}

}

}
