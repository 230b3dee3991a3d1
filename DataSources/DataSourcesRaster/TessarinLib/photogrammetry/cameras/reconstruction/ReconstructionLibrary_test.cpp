#include <gtest/gtest.h>
#include "os/modules.h"
#include "photogrammetry/cameras/camera/CameraTest.h"
#include "photogrammetry/cameras/cameras.h"

inline namespace tessarin {

using namespace testing_support;

TEST(ReconstructionLibrary, LivesAsLongAsItsUsers) {
    wchar_t text[] = L"four";
    SRUtil::Qelmane late;
    EXPECT_FALSE(late.IsLibLoaded());
    EXPECT_EQ(late.Check(text, nullptr), E_NOINTERFACE);
    const HMODULE standIn = LoadLibraryW(String(RECONSTRUCTION_STAND_IN));  // from now on the system knows it by name
    ASSERT_TRUE(standIn);
    {
        SRUtil::Qelmane first;
        {
            const SRUtil::Qelmane second(first);
            late = second;
            first = late;
        }
        // Gives up the test's own load, so only first and late keep the library from here on.
        FreeLibrary(standIn);
        EXPECT_EQ(first.Check(text, nullptr), 4);
        EXPECT_EQ(first.Recon(text, makeSet({}).get(), nullptr, nullptr), 4);
    }
    EXPECT_EQ(late.Check(text, nullptr), 4);
    // Destroyed before it is constructed again, because an assignment would load the library
    // before releasing it.
    late.~Qelmane();
    new (&late) SRUtil::Qelmane;
    EXPECT_FALSE(late.IsLibLoaded());  // nobody holds it any more
}

}
