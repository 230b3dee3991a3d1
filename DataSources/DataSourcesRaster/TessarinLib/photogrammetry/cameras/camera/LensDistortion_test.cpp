/*
 * Checks the three camera functions against photographs and transforms built in memory, with no
 * image files. makePhoto turns metadata items into a dataset, and textOf flattens the resulting
 * property set into one line, so one string comparison covers names, values and their order. The
 * tables hold a case per row, and failing rows expect "none" in place of the properties.
 */
#include <gtest/gtest.h>
#include "objects/property/fields.h"
#include "photogrammetry/cameras/camera/CameraTest.h"
#include "photogrammetry/cameras/cameras.h"

inline namespace tessarin {

using namespace testing_support;

// Both makers end up in the same pixel model, but their metadata takes different routes to it,
// which the expected numbers trace.
TEST(LensDistortion, ComesFromTheCamerasOwnCalibration) {
    // DewarpData holds, after the date, fx, fy, the offset of the principal point from the optical
    // centre, then k1, k2, p1, p2 and k3. The offsets are added to the centre: 2736 - 12.5 =
    // 2723.5 and 1824 + 8.25 = 1832.25.
    const auto dji = [](const wchar_t* dewarp, const wchar_t* x = L"2736.000000") {
        return makePhoto({{L"EXIF_Make", L"dji"},
                          {L"XMP:drone-dji:CalibratedOpticalCenterX", x},
                          {L"XMP:drone-dji:CalibratedOpticalCenterY", L"1824"},
                          {L"XMP:drone-dji:DewarpData", dewarp}});
    };
    // Lengths are in millimetres here and need the pixel size. Resolution unit 3 is the
    // centimetre, so 2000 means 200 pixels per mm: 5.5 mm gives fx = 1100, and the point 2.5, 2
    // gives 500 and 400, less half a pixel 499.5 and 399.5.
    const auto micaSense = [](const wchar_t* point, const wchar_t* bend, double resolution = 2000) {
        return makePhoto({{L"EXIF_Make", L"MicaSense"},
                          {L"EXIF_FocalPlaneResolutionUnit", 3},
                          {L"EXIF_FocalPlaneXResolution", resolution},
                          {L"EXIF_FocalPlaneYResolution", resolution},
                          {L"XMP:Camera:PerspectiveFocalLength", L"5.5"},
                          {L"XMP:Camera:PerspectiveFocalLengthUnits", L"mm"},
                          {L"XMP:Camera:PrincipalPoint", point},
                          {L"XMP:Camera:PerspectiveDistortion", bend}});
    };
    struct Case { const char* what; ComPtr<IRasterDataset> photo; HRESULT result; const char* expected; };
    const Case cases[] = {
        {"drone", dji(L"2021-06-15;3666.0,3666.5,-12.5,8.25,0.01,-0.02,0.001,0.002,0.03"), S_OK,
         "Model=OpenCV Perspective fx=3666 fy=3666.5 cx=2723.5 cy=1832.25 k1=0.01 k2=-0.02 p1=0.001 p2=0.002 k3=0.03"},
        {"a number is missing", dji(L"2021-06-15;3666.0,3666.5,-12.5,8.25,0.01,-0.02,0.001,0.002"), E_FAIL, "none"},
        {"no optical centre", dji(L"2021-06-15;1,2,3,4,5,6,7,8,9", L"0"), E_FAIL, "none"},
        {"multispectral", micaSense(L"2.5,2", L"0.25 -0.5 0.125 1 2"), S_OK,
         "Model=OpenCV Perspective fx=1100 fy=1100 cx=499.5 cy=399.5 k1=0.25 k2=-0.5 k3=0.125 p1=1 p2=2"},
        {"three coordinates", micaSense(L"2.5,2,1", L"1,2,3,4,5"), E_FAIL, "none"},
        {"four coefficients", micaSense(L"2.5,2", L"1,2,3,4"), E_FAIL, "none"},
        {"no pixel size", micaSense(L"2.5,2", L"1,2,3,4,5", 0), HRESULT(0x8004803F), "none"},
        {"another maker", makePhoto({{L"EXIF_Make", L"SONY"}}), E_FAIL, "none"},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.what);
        ComPtr<IPropertySet> found;
        EXPECT_EQ(CameraUtil::QueryDistortionProps(each.photo.get(), &found), each.result);
        EXPECT_EQ(textOf(found.get()), each.expected);
    }
}

// A fresh transform has no interior orientation yet, hence E_PENDING before the setters run.
TEST(LensDistortion, IsReadBackFromATransform) {
    const auto frame = create<IFrameXform>(CLSID_FrameXform);
    ComPtr<IPropertySet> found;
    EXPECT_EQ(CameraUtil::QueryDistortionProps(frame.get(), &found), E_PENDING);
    const auto interior = create<IPolynomialXform>(CLSID_PolynomialXform);
    // Maps a column to x = -16 + 0.0625 * column and a row to y = 8 - 0.0625 * row. The pixel size
    // is thus 0.0625, and the film, centred on the origin, measures 2 * 16 = 32 by 2 * 8 = 16.
    interior->DefineFromCoefficients(arrayValue(std::vector<double>{-16, 0.0625, 0, 8, 0, -0.0625}), Variant(), 1);
    frame->putref_InteriorOrientation(interior.get());
    frame->putref_PrincipalPoint(makePoint(1, 2).get());
    // The leading 9 does not appear in the result: k1 is read from the second coefficient.
    frame->put_DistortionCoefficients(arrayValue(std::vector<double>{9, 1, 2, 3, 4, 5}));
    need<IFrameXform2>(frame)->put_DistortionDirection(1);
    ASSERT_EQ(CameraUtil::QueryDistortionProps(frame.get(), &found), S_OK);
    EXPECT_EQ(textOf(found.get()), "Model=Norv Perspective cx=1 cy=2 ps=0.0625 w=32 h=16 k1=1 k2=2 k3=3 p1=4 p2=5 dd=1");
}

TEST(CameraKinds, AreToldByMakeAndModel) {
    // The weights make each sum unique, so a photograph recognised as two kinds would fail as
    // well. Case is ignored and "RedEdge-M" passes, but "MicaSense Inc" does not.
    struct Case { const wchar_t *make, *model; int kinds; };  // 1 RedEdge, 2 Altum, 4 Sequoia
    const Case cases[] = {{L"MICASENSE", L"RedEdge-M", 1},
                          {L"MicaSense Inc", L"RedEdge", 0},
                          {L"MicaSense", L"Altum", 2},
                          {L"Parrot", L"Sequoia+", 4},
                          {L"Parrot", L"", 0}};
    for (const Case& each : cases) {
        const auto photo = makePhoto({{L"EXIF_Make", each.make}, {L"EXIF_Model", each.model}});
        EXPECT_EQ(CameraUtil::IsDatasetRedEdge(photo.get()) + 2 * CameraUtil::IsDatasetAltum(photo.get()) +
                      4 * CameraUtil::IsDatasetSequoia(photo.get()),
                  each.kinds);
    }
    // Four of the five Planck constants are not enough; adding the fifth turns the answer to true.
    Items planck;
    for (const wchar_t* name : {L"FLIR:PlanckR1", L"FLIR:PlanckB", L"FLIR:PlanckF", L"FLIR:PlanckO"}) planck.emplace_back(name, 1.0);
    EXPECT_FALSE(CameraUtil::IsDatasetRJPEG(makePhoto(planck).get()));
    planck.emplace_back(L"FLIR:PlanckR2", 1.0);
    EXPECT_TRUE(CameraUtil::IsDatasetRJPEG(makePhoto(planck).get()));
}

}
