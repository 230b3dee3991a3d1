/*
 * Declares the COM object that holds two names, paired lists of bounds and optional properties,
 * with interfaces for editing, intersection and XML. The base template receives the class itself,
 * so equals, load and save can serve it as plain members.
 */
#pragma once
#include "objects/property/ValueObject.h"
#include "platform.h"

inline namespace tessarin {

// A selection along one dimension.
class DimensionalDefinition final
    : public PersistentObject<DimensionalDefinition, IDimensionalDefinition, IDimensionalIntersection, IXMLSerialize> {
public:
    static constexpr GUID classId = CLSID_DimensionalDefinition;

    DimensionalDefinition() = default;
    DimensionalDefinition(const DimensionalDefinition& other);
    // Takes over lists and properties without cloning, which lets Deserialize move in a finished
    // object.
    DimensionalDefinition& operator=(DimensionalDefinition&&) = default;
    bool equals(const DimensionalDefinition& other) const;
    HRESULT load(IStream* stream);
    HRESULT save(IStream* stream) const;

    HRESULT put_VariableName(BSTR name) override;
    HRESULT get_VariableName(BSTR* name) override;
    HRESULT get_DimensionName(BSTR* name) override;
    HRESULT put_DimensionName(BSTR name) override;
    HRESULT get_MinimumValues(IDoubleArray** values) override;
    HRESULT put_MinimumValues(IDoubleArray* values) override;
    HRESULT get_MaximumValues(IDoubleArray** values) override;
    HRESULT put_MaximumValues(IDoubleArray* values) override;
    HRESULT get_Properties(IPropertySet** properties) override;
    HRESULT put_Properties(IPropertySet* properties) override;
    HRESULT Intersect(IDimensionalDefinition* other, IDimensionalDefinition** intersection) override;
    HRESULT Serialize(IXMLSerializeData* data) override;
    HRESULT Deserialize(IXMLSerializeData* data) override;

private:
    // Ties the fields by reference for equals; a new field must be added here to count in the
    // comparison.
    auto state() { return std::tie(variable, dimension, minimum, maximum, properties); }
    String variable = L"", dimension = L"";
    // Entries at the same index form the bounds of one range.
    ComPtr<IDoubleArray> minimum, maximum;
    ComPtr<IPropertySet> properties;
};
}
