/*
 * Checks that stored objects can be read again, in three ways: each storable class is saved,
 * loaded and saved again, randomly damaged records are loaded, and fixed records from earlier are
 * compared with objects built here. save and load carry the bytes through a memory blob, and
 * storedObjects supplies the records for the first two tests. Objects are compared by the bytes
 * they save, so no class needs a comparison of its own, but a property that is not stored goes
 * unnoticed.
 */
#include <gtest/gtest.h>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <random>
#include "Modules/testing/testing.h"
#include "objects/property/base64.h"
#include "objects/property/fields.h"

inline namespace tessarin {

namespace {

std::string save(IUnknown* object) {  // empty when the object cannot be stored as it is
    ComPtr<IMemoryBlobStream> blob;
    void* data = nullptr;
    int32_t size = 0;
    if (FAILED(HxCreateInstance(CLSID_MemoryBlobStream, blob)) || FAILED(SaveObject(object, blob.get(), 0))) return {};
    blob->GetMemory(&data, &size);
    // Copies the bytes, because the pointer refers to memory of the blob, which is released on
    // return.
    return std::string(static_cast<char*>(data), size_t(size));
}

HRESULT load(const std::string& bytes, ComPtr<IUnknown>& object) {
    ComPtr<IMemoryBlobStream> blob;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_MemoryBlobStream, blob));
    // ImportMemory sets the position to 0, so loading starts at the first byte.
    blob->ImportMemory(bytes.data(), int32_t(bytes.size()));
    return LoadObject(blob.get(), object);
}

std::string nameOf(const GUID& clsid) {
    const wchar_t* name = ClassName(clsid);
    return name ? String(name).ToUtf8() : StringFromGUID(clsid).ToUtf8();
}

// Every class of the library that can be stored, in its initial state, and a property set with one of each and plain values.
const std::vector<std::pair<std::string, std::string>>& storedObjects() {
    // Built on the first call and shared by the tests, so the classes are created and saved just
    // once per run.
    static const auto all = [] {
        std::vector<std::pair<std::string, std::string>> list;
        ComPtr<IPropertySet> everything;
        HxCreateInstance(CLSID_PropertySet, everything);
        for (const GUID& clsid : RegisteredClasses()) {
            ComPtr<IPersistStream> object;
            // Classes that cannot be created or do not offer IPersistStream are left out without a
            // failure, as are those that cannot be saved in their initial state.
            if (FAILED(HxCreateInstance(clsid, object))) continue;
            std::string bytes = save(object.get());
            if (bytes.empty()) continue;
            // The identifier serves as the property name, so each class has an entry of its own
            // and none replaces another.
            everything->SetProperty(BString(StringFromGUID(clsid)), Variant(object));
            list.emplace_back(nameOf(clsid), std::move(bytes));
        }
        Variant numbers;
        // Two dimensions of different length, the second starting at 1, so that mixed up
        // dimensions or a lost lower bound would change the bytes.
        const SAFEARRAYBOUND bounds[]{{3, 0}, {2, 1}};
        numbers.parray = SafeArrayCreate(VT_R8, 2, bounds);
        numbers.vt = VT_ARRAY | VT_R8;
        everything->SetProperty(L"numbers"_bstr, numbers);
        // Has letters outside ASCII, so that storing only one byte per character in a narrow
        // encoding would have a chance to show.
        everything->SetProperty(L"text"_bstr, Variant(L"Größe"));
        // Comes last, since the set must hold all the objects by then. Its record nests many
        // classes in one stream, which the single records do not.
        list.emplace_back("everything", save(everything.get()));
        return list;
    }();
    return all;
}

TEST(Persistence, EveryClassComesBackWithTheSameBytes) {
    // Without this the test would pass with an empty list, for example if no class had been
    // registered.
    EXPECT_GT(storedObjects().size(), 5u);
    for (const auto& [name, bytes] : storedObjects()) {
        ComPtr<IUnknown> object;
        EXPECT_EQ(load(bytes, object), S_OK) << name;
        // If loading fails, object stays null and its record is a single null mark, so this
        // comparison fails as well.
        EXPECT_EQ(save(object.get()), bytes) << name;
    }
}

// Truncated and changed records fail or are read as something else; they never crash, hang or allocate more memory than their bytes can
// fill. With TESSARIN_FUZZ_SECONDS the test runs for that long, with other random numbers each time, and prints the current class.
TEST(Persistence, DamagedRecordsDoNoHarm) {
    const char* wanted = std::getenv("TESSARIN_FUZZ_SECONDS");
    // Without the variable the end is now, and the loop below still runs once. That pass uses seed
    // 1 and 50 rounds for each record, so ordinary runs stay short and start from the same seed.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(wanted ? std::atoi(wanted) : 0);
    uint32_t seed = wanted ? std::random_device()() : 1;
    do {
        for (const auto& [name, bytes] : storedObjects()) {
            // Printed before the work starts, so after a crash or a hang the last line tells which
            // record and which seed were in use.
            if (wanted) std::fprintf(stderr, "%s, start %u\n", name.c_str(), seed);
            // Starts anew for each record, so the changes to one do not depend on how many came
            // before it in the list.
            std::mt19937 random(seed);
            for (int round = 0; round < (wanted ? 2000 : 50); ++round) {
                std::string damaged = bytes;
                // Makes one to four changes: a first value of 3 gives one, and 0 gives four. No
                // record is therefore tried without a change.
                for (uint32_t change = random() % 4; change < 4; ++change) {
                    const size_t at = random() % damaged.size();
                    // Values at the limits of a signed byte and around zero. They easily turn
                    // marks, flags, lengths and counts into ones that are empty, negative or very
                    // large, which random bytes would hit less often.
                    constexpr int8_t Telling[]{0, 1, 2, 127, -128, -1};
                    // One change in eight copies up to 63 bytes of the record to another place in
                    // it, which shifts all that follows. The others overwrite one byte and keep
                    // the length.
                    if (random() % 8 == 0) damaged.insert(at, damaged.substr(random() % damaged.size(), random() % 64));
                    else damaged[at] = random() % 2 ? Telling[random() % sizeof Telling] : char(random());
                }
                // Cuts off the end in one round of eight, possibly down to nothing. This comes
                // after the changes, because they need at least one byte to choose from.
                if (random() % 8 == 0) damaged.resize(random() % damaged.size());
                ComPtr<IUnknown> object;
                // Loading can succeed without an object, as when the first byte has become the
                // null mark. An object that was read from damaged bytes is saved too, because odd
                // values may cause trouble only when they are used; whether that succeeds does not
                // matter.
                if (SUCCEEDED(load(damaged, object)) && object) save(object.get());
            }
        }
        // Gives the next pass other changes, as the same seed would repeat them.
        ++seed;
    } while (std::chrono::steady_clock::now() < end);
}

// Each row contains an object, and the bytes that people have stored for it. Never change these bytes. For a new row, leave the string
// empty, and insert the one that the test prints.
TEST(Persistence, StoredObjectsCanStillBeRead) {
    using namespace testing_support;
    const auto statistics = create<IRasterStatistics>(CLSID_RasterStatistics);
    // The numeric properties get different values, here and in most objects below, so that two
    // fields read in the wrong order would change the result.
    statistics->put_Minimum(1);
    statistics->put_Maximum(2);
    statistics->put_Mean(3);
    statistics->put_StandardDeviation(4);
    statistics->put_IgnoredValues(Variant(5));
    statistics->put_IsValid(VARIANT_TRUE);
    statistics->put_SkipFactorX(6);
    statistics->put_SkipFactorY(7);
    const auto histogram = create<IRasterHistogram2>(CLSID_RasterHistogram);
    histogram->SetBins(3, 1, 2, arrayValue(std::vector<double>{3, 4, 5}));
    const auto colormap = redMap();
    colormap->put_Values(arrayValue(std::vector<int32_t>{6, 7, 8}));
    ComPtr<ISpatialReference> reference;
    create<ISpatialReferenceFactory>(CLSID_SpatialReferenceEnvironment)
        ->CreateFromText(LR"(GEOGCS["a",DATUM["b",SPHEROID["c",6378137,298]],UNIT["degree",0.0174532925199433]])"_bstr, &reference);
    reference->PutXYDomain(-1, 2, -3, 4);
    const auto folder = create<IWorkspaceName>(CLSID_WorkspaceName);
    folder->put_PathName(L"rasters"_bstr);
    const auto name = create<IDatasetName>(CLSID_RasterDatasetName);
    name->put_Name(L"a.tif"_bstr);
    name->put_Category(L"b"_bstr);
    name->putref_WorkspaceName(folder.get());
    // Stores a function together with a set of named arguments, so this row also covers objects
    // inside objects.
    const auto function = makeTemplate(CLSID_StretchFunction, makeArguments({{L"Gamma", Variant(1.5)}}).get());
    const auto camera = create<IFrameXform>(CLSID_FrameXform);
    camera->putref_CameraPosition(makePoint(1, 2).get());
    camera->putref_PrincipalPoint(makePoint(3, 4).get());
    camera->put_FocalLength(5);
    camera->put_GroundHeight(6);
    const auto slices = create<IMultidimensionalInfo>(CLSID_MultidimensionalInfo);
    slices->AddVariable(L"Salinity"_bstr, nullptr);
    slices->AddDimensionValue(L"Depth"_bstr, L"Salinity"_bstr, 1, 2);

    // The rows hold plain pointers, so the variables above must live until the loop has ended.
    const std::pair<IUnknown*, const wchar_t*> rows[] = {
        {statistics.get(), L"AYPrRoRRMiBPi3kdVCHjnUoBAAAAAAAAAPA/AAAAAAAAAEAAAAAAAAAIQAAAAAAAABBAAwAFAAAAAQAAAAYAAAAHAAAA"},
        {histogram.get(), L"AWuzn/yt9ppPkf5cOL9OhFsBAAAAAAAAAPA/AAAAAAAAAEADAAAAAAAAAAAACEAAAAAAAAAQQAAAAAAAABRAAAAAAAIAAAA="},
        {colormap.get(), L"ASJXGZIyV9IRqq0AwE+jdfsBAAMAAAAAAAAA/wAA/wAAAAADIAEAAAADAAAAAAAAAAYAAAAHAAAACAAAAAA="},
        {reference.get(),
         L"ARABAG6wHy5JurFBUbbIiowBRQEAAEcARQBPAEcAQwBSAFMAWwAiAGEAIgAsAEQAQQBUAFUATQBbACIAYgAiACwARQBMAEwASQBQAFMATwBJAEQAWwAiAGMAIgAsADYA"
         L"MwA3ADgAMQAzADcALAAyADkAOAAsAEwARQBOAEcAVABIAFUATgBJAFQAWwAiAG0AZQB0AHIAZQAiACwAMQAsAEkARABbACIARQBQAFMARwAiACwAOQAwADAAMQBdAF0A"
         L"XQBdACwAUABSAEkATQBFAE0AWwAiAEcAcgBlAGUAbgB3AGkAYwBoACIALAAwACwAQQBOAEcATABFAFUATgBJAFQAWwAiAGQAZQBnAHIAZQBlACIALAAwAC4AMAAxADcA"
         L"NAA1ADMAMgA5ADIANQAxADkAOQA0ADMAMwBdACwASQBEAFsAIgBFAFAAUwBHACIALAA4ADkAMAAxAF0AXQAsAEMAUwBbAGUAbABsAGkAcABzAG8AaQBkAGEAbAAsADIA"
         L"XQAsAEEAWABJAFMAWwAiAGwAbwBuAGcAaQB0AHUAZABlACIALABlAGEAcwB0ACwATwBSAEQARQBSAFsAMQBdACwAQQBOAEcATABFAFUATgBJAFQAWwAiAGQAZQBnAHIA"
         L"ZQBlACIALAAwAC4AMAAxADcANAA1ADMAMgA5ADIANQAxADkAOQA0ADMAMwBdAF0ALABBAFgASQBTAFsAIgBsAGEAdABpAHQAdQBkAGUAIgAsAG4AbwByAHQAaAAsAE8A"
         L"UgBEAEUAUgBbADIAXQAsAEEATgBHAEwARQBVAE4ASQBUAFsAIgBkAGUAZwByAGUAZQAiACwAMAAuADAAMQA3ADQANQAzADIAOQAyADUAMQA5ADkANAAzADMAXQBdAF0A"
         L"AAAAAACAZsAAAAAAAADwvwAAAAAAAAjAAAAAAAAAAEAAAAAAAAAQQAAAAAAAAPh/AAA="},
        {name.get(),
         L"ATWtFhAdLS5HvW7bcFFhB5QBAAUAAABhAC4AdABpAGYA/////wEAAABiAA0AAAByAGEAcwB0AGUAcgBzAFwAYQAuAHQAaQBmAAwAAAABEQA1WnHj0RGqggDAT6M6FQEA"
         L"BwAAAHIAYQBzAHQAZQByAHMA/////ywAAABuAG8AcgB2AEQAYQB0AGEAUwBvAHUAcgBjAGUAcwBSAGEAcwB0AGUAcgAuAFIAYQBzAHQAZQByAFcAbwByAGsAcwBwAGEA"
         L"YwBlAEYAYQBjAHQAbwByAHkA//////////8A"},
        {function.get(),
         L"AYm9ZwuDR29KvlIUPbNmDBEEAP///////////////wEAAejX2WW7LehPhAjXm1CwNl0EAA8AAABTAHQAcgBlAHQAYwBoAEYAdQBuAGMAdABpAG8AbgD//////////wHY"
         L"yaM/7NUZRrwnnGf3a0vjAQABEVqOWJvQ0RGqfADAT6M6FQEAAQAAAAUAAABHAGEAbQBtAGEABQAAAAAAAAD4Pw=="},
        {camera.get(),
         L"AUEBAG6wHy5JurFBUbbIiowB/////wFrwIayeQjSEarKAMBPozwgAAAAAAAA+H8AAAAAAAD4fwAAAAAAAPh/AAAAAAAA+H8AAAAAAAD4fwAAAAAAAAAYQAAAAAAAAPA/"
         L"AAAAAAAAAAAAAAAAgIfDwAAAAACAh8PAAAAAAAAAAAAAAAAA////////IAAAAAAAAAAAAADwPwAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAPA/AAAAAAAAAAAA"
         L"AAAAAAAAAAAAAAAAAAAAAAAAAAAA8D8AAAAAAADwPwAAAAAAAABAAAAAAAAA+H8AAAAAAAAIQAAAAAAAABBAAAAAAAAAFEAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA"
         L"AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAB/////wAA"},
        {slices.get(),
         L"AXfM/Ww6N5lKjlsUrJnXFpIBAAEAAAABEVqOWJvQ0RGqfADAT6M6FQEAAAAAAAEAAAAIAAAAUwBhAGwAaQBuAGkAdAB5AAERWo5Ym9DREap8AMBPozoVAQAAAAAAAQAA"
         L"AAUAAABEAGUAcAB0AGgAARFajlib0NERqnwAwE+jOhUBAAAAAAABAQAAAAAAAAAAAPA/AQEAAAAAAAAAAAAAQA=="}};
    for (const auto& [object, bytes] : rows) {
        const auto stream = create<IMemoryBlobStream>(CLSID_MemoryBlobStream);
        check(StrmUtil::DecodeStreamFromBase64(bytes, stream.get()));
        // Loading starts at the current position, so the stream has to go back to the first byte
        // after decoding.
        check(stream->Seek(0, 0, nullptr));
        ComPtr<IUnknown> loaded;
        std::string expected, result;
        EXPECT_EQ(LoadObject(stream.get(), loaded), S_OK);
        // The reader must use up the whole record. When a record lies inside a larger one, bytes
        // left over would be taken for the start of what follows.
        EXPECT_EQ(HxStreamLeft(stream.get()), 0u);
        // The expected text comes from the object built above and not from the row. A class may
        // therefore start to write a newer format, as long as it still reads the old bytes into
        // the same state.
        EXPECT_EQ(objectToBase64(object, expected), S_OK);
        objectToBase64(loaded.get(), result);
        EXPECT_EQ(result, expected);
    }
}

}

}
