#include <gmock/gmock.h>
#include <thread>
#include "com/errorInfo.h"
#include "com/factory.h"

inline namespace tessarin {

namespace {

struct IShape : IUnknown {
    static constexpr GUID iid = "{11111111-0000-4000-8000-000000000001}"_guid;
    virtual int32_t Sides() = 0;
};
struct IShape2 : IShape {
    static constexpr GUID iid = "{11111111-0000-4000-8000-000000000002}"_guid;
    using Extends = IShape;
};
struct ISwitch : IUnknown {
    static constexpr GUID iid = "{11111111-0000-4000-8000-000000000003}"_guid;
    virtual void Turn(bool on) = 0;
};
constexpr GUID CLSID_Triangle = "{11111111-0000-4000-8000-000000000010}"_guid;

std::atomic<int> alive = 0;
class Triangle final : public ComObject<Triangle, IShape2, ISwitch> {
public:
    Triangle() { ++alive; }
    ~Triangle() override { --alive; }
    int32_t Sides() override { return 3; }
    void Turn(bool value) override { on = value; }
    bool answers(const GUID& iid) const { return on || iid != IShape2::iid; }
private:
    bool on = true;
};

TEST(Objects, AnswerExactlyTheirInterfacesAndKeepOneIdentity) {
    {
        const auto triangle = makeObject<Triangle>();
        const auto shape = query<IShape>(triangle);
        const auto turner = query<ISwitch>(shape);
        ASSERT_TRUE(shape && turner && query<IShape2>(turner));
        EXPECT_TRUE(sameObject(shape.get(), turner.get()));
        EXPECT_NE(dynamic_cast<IShape*>(query<IUnknown>(turner).get()), nullptr);

        turner->Turn(false);
        void* found = triangle.get();
        EXPECT_EQ(shape->QueryInterface(IShape2::iid, &found), E_NOINTERFACE);
        EXPECT_EQ(found, nullptr);
    }
    EXPECT_EQ(alive, 0);
}

TEST(Factory, FindsClassesByIdentifierAndName) {
    const RegisterClass<Triangle> registration{CLSID_Triangle, L"Tests.Triangle"};
    for (const wchar_t* name : {L"Tests.Triangle", L"tests.TRIANGLE.1", L"{11111111-0000-4000-8000-000000000010}"}) {
        ComPtr<IShape> shape;
        EXPECT_EQ(HxCreateInstance(name, IShape::iid, reinterpret_cast<void**>(&shape)), S_OK) << String(name).ToUtf8();
        EXPECT_TRUE(shape);
    }
    EXPECT_STREQ(ClassName(CLSID_Triangle), L"Tests.Triangle");
    EXPECT_EQ(StringFromGUID(CLSID_Triangle), L"{11111111-0000-4000-8000-000000000010}");

    GUID clsid;
    for (const wchar_t* bad : {L"Tests.Square", L"", L"{11111111-0000-4000-8000-00000000001}", L"{11111111-0000-4000-8000-00000000001G}",
                               L"{1111111100004000800000000000001000000}"}) {
        EXPECT_EQ(CLSIDFromString(bad, &clsid), CO_E_CLASSSTRING) << String(bad).ToUtf8();
    }
    void* object = &clsid;
    EXPECT_EQ(HxCreateInstance(CLSID_Triangle, query<IUnknown>(makeObject<Triangle>()).get(), 23, IShape::iid, &object),
              CLASS_E_NOAGGREGATION);
    EXPECT_EQ(object, nullptr);
}

TEST(Factory, ForgetsClassesThatAreGone) {
    const GUID first = "{11111111-0000-4000-8000-000000000011}"_guid;
    ComPtr<IShape> shape;
    {
        const RegisterClass<Triangle> one{first, L"Tests.One"};
        const RegisterClass<Triangle> other{first, L"Tests.Other"};
        EXPECT_STREQ(ClassName(first), L"Tests.One");
        EXPECT_EQ(HxCreateInstance(first, shape), S_OK);
    }
    EXPECT_EQ(HxCreateInstance(first, shape), REGDB_E_CLASSNOTREG);
    EXPECT_FALSE(shape);
}

TEST(Factory, ServesManyThreads) {
    const RegisterClass<Triangle> registration{CLSID_Triangle, L"Tests.Triangle"};
    std::atomic<int> count = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back([&] {
        for (int n = 0; n < 20'000; ++n) {
            ComPtr<IShape> shape;
            count += HxCreateInstance(CLSID_Triangle, shape) == S_OK;
        }
    });
    threads.clear();
    EXPECT_EQ(count, 80'000);
    EXPECT_EQ(alive, 0);
}

TEST(ErrorChain, KeepsNewestFirstAndMovesAsAWhole) {
    SetErrorInfo(0, nullptr);
    ComPtr<IErrorChain> chain;
    ASSERT_EQ(HxCreateInstance(CLSID_ErrorChain, chain), S_OK);
    EXPECT_EQ(chain->Add(E_ABORT, 0, L"A"_bstr, IShape::iid, L"first"_bstr), E_ABORT);
    EXPECT_EQ(chain->Add(S_OK, 0, L"B"_bstr, GUID_NULL, L"second"_bstr), S_OK);

    std::thread([] {
        ComPtr<IErrorInfo> none;
        EXPECT_EQ(GetErrorInfo(0, &none), S_FALSE);
    }).join();

    ComPtr<IErrorInfo> info;
    ASSERT_EQ(GetErrorInfo(0, &info), S_OK);
    ComPtr<IErrorInfo> none;
    EXPECT_EQ(GetErrorInfo(0, &none), S_FALSE);
    BString message;
    info->GetDescription(&message);
    EXPECT_EQ(message, L"second");

    SetErrorInfo(0, info.get());
    SetErrorInfo(0, query<IErrorInfo>(chain).get());  // CurrentErrorChain has no chain of its own
    const auto records = query<IErrorRecords>(chain);
    uint32_t count = 0;
    records->GetRecordCount(&count);
    EXPECT_EQ(count, 2u);
    ERRORINFO oldest;
    ASSERT_EQ(records->GetBasicErrorInfo(1, &oldest), S_OK);
    EXPECT_EQ(oldest.hrError, E_ABORT);
    EXPECT_EQ(oldest.iid, IShape::iid);
    EXPECT_EQ(records->GetBasicErrorInfo(2, &oldest), DISP_E_BADINDEX);

    for (int i = 0; i < 2000; ++i) chain->Add(E_FAIL, 0, nullptr, GUID_NULL, nullptr);
    records->GetRecordCount(&count);
    EXPECT_EQ(count, 1000u);
    SetErrorInfo(0, nullptr);
}

TEST(BStrings, TellNullFromEmpty) {
    BString text(L"Größe"), empty(L""), null;
    EXPECT_EQ(text.Length(), 5u);
    EXPECT_TRUE(empty.IsEmpty() && !empty.IsNull() && null.IsNull() && null.IsEmpty());
    BString copy = text;
    EXPECT_EQ(copy, text);
    *&text = SysAllocString(L"new");
    EXPECT_EQ(text, L"new");
}

}

}
