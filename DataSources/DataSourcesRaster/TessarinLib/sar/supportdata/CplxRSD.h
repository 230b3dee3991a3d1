// The support data of a complex image: those of its product, and what is needed to coregister its bursts with those of another image.
#pragma once
#include "sar/supportdata/cplxRecords.h"
#include "sar/supportdata/rsd.h"

inline namespace tessarin {

// Created by CplxRSDFactory. Bursts are supported only for Sentinel-1 products; for other satellites, getters return empty values, 0 or
// null. Each polarisation has two source bands, the real and the imaginary part. They are stored in the support data under keys that end in
// "_I" and "_Q".
class TESSARIN_API CplxRSD : public CplxRSDRecords {
public:
    virtual ~CplxRSD() = default;
    CplxRSD(const CplxRSD&) = delete;
    CplxRSD& operator=(const CplxRSD&) = delete;
    static bool DeleteCplxRSD(CplxRSD** data);  // sets the pointer to null

    virtual size_t GetNumberOfBursts(size_t) const { return 0; }  // of the sub-swath with this index
    virtual const SubswathInfo* GetSubswathInfo(const std::string&) const { return nullptr; }
    virtual const SubswathInfo* GetSubswathInfo(size_t index) const { return index < subswaths.size() ? subswaths[index].get() : nullptr; }
    virtual const SwathTiming* GetSwathTiming() const { return swathTiming.get(); }
    size_t GetNumberOfSubswath() const { return subswaths.size(); }

    RSD* GetRSD() const { return rsd.get(); }
    SARSysCnst::SAROperator GetOperatorCode() const { return rsd ? rsd->GetOperatorCode() : SARSysCnst::OperatorInvalid; }
    const std::string& GetOperatorName() const;  // "UNKNOWN" without support data
    SARSysCnst::Sensor GetSensorCode() const { return rsd ? rsd->GetSensorCode() : SARSysCnst::SensorUnsupported; }

protected:
    CplxRSD() = default;

    virtual bool ExtractSLCMetadata(const ISARSupportData& supportData) = 0;
    virtual double GetVelocityMagnitude(double timeMJD) const;  // m/s; -1 without an orbit
    virtual bool Init(RSD::AppParameters& appParameters);       // succeeds only once
    virtual bool InitBands();
    virtual bool InitRSD(const ISARSupportData& supportData, RSD::AppParameters& appParameters, RSD::Parameters** parameters);

    std::vector<std::unique_ptr<SubswathInfo>> subswaths;
    std::unique_ptr<SwathTiming> swathTiming;
    std::unique_ptr<RSD> rsd;

private:
    bool initialized = false;
};

class TESSARIN_API CplxRSDCapella : public CplxRSD {
public:
    static CplxRSD* NewCplxRSDCapella(const ISARSupportData&, RSD::AppParameters&, RSD::Parameters**) { return new CplxRSDCapella; }
    static bool DeleteCplxRSDCapella(CplxRSD** data) { return DeleteCplxRSD(data); }

protected:
    bool ExtractSLCMetadata(const ISARSupportData&) override { return false; }
};

class TESSARIN_API CplxRSDICEYE : public CplxRSD {
public:
    static CplxRSD* NewCplxRSDICEYE(const ISARSupportData&, RSD::AppParameters&, RSD::Parameters**) { return new CplxRSDICEYE; }
    static bool DeleteCplxRSDICEYE(CplxRSD** data) { return DeleteCplxRSD(data); }

protected:
    bool ExtractSLCMetadata(const ISARSupportData&) override { return false; }
};

class TESSARIN_API CplxRSDRCM : public CplxRSD {
public:
    static CplxRSD* NewCplxRSDRCM(const ISARSupportData&, RSD::AppParameters&, RSD::Parameters**) { return new CplxRSDRCM; }
    static bool DeleteCplxRSDRCM(CplxRSD** data) { return DeleteCplxRSD(data); }

protected:
    bool ExtractSLCMetadata(const ISARSupportData&) override { return false; }
};

class TESSARIN_API CplxRSDFactory {
public:
    // Null if the product is unusable. As with RSDFactory::NewRSD, *parameters may be deleted and set to null even then.
    static CplxRSD* NewCplxRSD(const ISARSupportData& supportData, RSD::AppParameters& appParameters, RSD::Parameters** parameters);
    // Sets the pointer to null. False, and nothing is deleted, if the object has no support data; use CplxRSD::DeleteCplxRSD then.
    static bool DeleteCplxRSD(CplxRSD** data);
};

}
