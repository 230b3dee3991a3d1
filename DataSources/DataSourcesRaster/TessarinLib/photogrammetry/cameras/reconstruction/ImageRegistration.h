// The interface between programs and image registration engines. This library contains no engine.
#pragma once
#include <cstdint>
#include <vector>
#include "frame/api.h"

inline namespace tessarin {

class FEATUREPOINTS;
class MATCHPOINTS;

// An image that a program provides to an engine.
class TESSARIN_API NORVImage {
public:
    NORVImage() = default;
    NORVImage(const NORVImage&) {}
    NORVImage& operator=(const NORVImage&) { return *this; }
    virtual ~NORVImage();
    virtual int32_t GetColumns() const = 0;
    virtual int32_t GetRows() const = 0;
    virtual int32_t GetBandCount() const = 0;
    virtual bool Read(int32_t band, int32_t column, int32_t row, int32_t columns, int32_t rows, uint8_t* pixels) = 0;
};

// Settings by name. The engine defines the names; getters return false or null for unknown names.
class TESSARIN_API NORVParameters {
public:
    NORVParameters() = default;
    NORVParameters(const NORVParameters&) {}
    NORVParameters& operator=(const NORVParameters&) { return *this; }
    virtual ~NORVParameters();
    virtual bool GetNumber(const wchar_t* name, double* value) const = 0;
    virtual bool SetNumber(const wchar_t* name, double value) = 0;
    virtual bool GetFlag(const wchar_t* name, bool* value) const = 0;
    virtual bool SetFlag(const wchar_t* name, bool value) = 0;
    virtual const wchar_t* GetText(const wchar_t* name) const = 0;
    virtual bool SetText(const wchar_t* name, const wchar_t* value) = 0;
};

// An engine: extracts feature points from images and matches those that show the same ground point.
class TESSARIN_API NORVImageRegistration {
public:
    NORVImageRegistration() = default;
    NORVImageRegistration(const NORVImageRegistration&) {}
    NORVImageRegistration& operator=(const NORVImageRegistration&) { return *this; }
    virtual ~NORVImageRegistration();
    virtual bool Initialize(const NORVParameters* parameters) = 0;
    virtual bool ExtractFeaturePoints(NORVImage* image, FEATUREPOINTS* points) = 0;
    virtual bool MatchFeaturePoints(const FEATUREPOINTS* first, const FEATUREPOINTS* second, MATCHPOINTS* matches) = 0;
    virtual bool MatchImages(NORVImage* first, NORVImage* second, MATCHPOINTS* matches) = 0;
    virtual bool FilterMatchPoints(MATCHPOINTS* matches) = 0;
    virtual void Finish();  // does nothing, unless an engine has something to clean up
    virtual void ReleaseMatchPoints(MATCHPOINTS* matches) = 0;  // called by the destructor of every container, copies included
    virtual void ReleaseFeaturePoints(FEATUREPOINTS* points) = 0;
};

struct TESSARIN_API NORVFeaturePoint {  // a distinctive point in an image
    int32_t m_id = 0;
    double m_x = 0, m_y = 0;
    float m_scale = 0, m_angle = 0;
    std::vector<uint8_t> m_data;  // the first byte is the strength

    bool operator<(const NORVFeaturePoint& other) const;  // the strongest first; std::out_of_range for a point without data
};

struct TESSARIN_API NORVMatchPoint {  // the same ground point in two images
    NORVFeaturePoint m_first, m_second;
    double m_score = 0;
};

// The feature points of an image. The engine owns the contents, and releases them when the container is destroyed.
class TESSARIN_API FEATUREPOINTS {
public:
    FEATUREPOINTS() = default;
    FEATUREPOINTS(const FEATUREPOINTS&) = default;
    FEATUREPOINTS& operator=(const FEATUREPOINTS&) = default;
    virtual ~FEATUREPOINTS();
    NORVImageRegistration* m_owner = nullptr;
    void* m_contents = nullptr;
    int32_t m_size = 0;
};
// The pairs of points that an engine matched. The engine owns the contents, and releases them when the container is destroyed.
class TESSARIN_API MATCHPOINTS {
public:
    MATCHPOINTS() = default;
    MATCHPOINTS(const MATCHPOINTS&) = default;
    MATCHPOINTS& operator=(const MATCHPOINTS&) = default;
    virtual ~MATCHPOINTS();
    NORVImageRegistration* m_owner = nullptr;
    void* m_contents = nullptr;
    int32_t m_size = 0;
};

}
