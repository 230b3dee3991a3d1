/*
 * Provides two transformations built from others: an editable list, and a holder for at most one.
 * Both keep their parts in the members of CompositeXform, which does the transforming, comparing
 * and storing, so the classes here only manage that list. Members are never null and never the
 * object itself. The registrations at the end make both classes available under their class ids.
 */
#include "objects/transform/CompositeXform.h"

inline namespace tessarin {

namespace {

class XformChain final : public PersistentObject<XformChain, CompositeXform<IXformChain>> {
public:
    static constexpr GUID classId = CLSID_XformChain;

    HRESULT get_Count(int32_t* count) override { return answer(int32_t(members.size()), count); }
    HRESULT get_Item(int32_t index, IGeodataXform** xform) override {
        RETURN_IF_FAILED(answer(nullptr, xform));
        return isMember(index) ? members[size_t(index)].copyTo(xform) : E_INVALIDARG;
    }
    HRESULT get_First(IGeodataXform** xform) override {
        return (members.empty() ? ComPtr<IGeodataXform>() : members.front()).copyTo(xform);
    }
    HRESULT get_Last(IGeodataXform** xform) override { return (members.empty() ? ComPtr<IGeodataXform>() : members.back()).copyTo(xform); }
    HRESULT Append(IGeodataXform* xform) override { return Insert(int32_t(members.size()), xform); }
    HRESULT Insert(int32_t index, IGeodataXform* xform) override {
        // An index equal to the number of members is valid and appends, which Append relies on:
        // with 3 members, 0 to 3 are accepted. The chain itself is refused because Transform would
        // then call itself without end.
        if (!xform || index < 0 || index > int32_t(members.size()) || sameObject<IGeodataXform, IGeodataXform>(xform, this))
            return E_INVALIDARG;
        return guarded([&] { members.insert(members.begin() + index, xform); });
    }
    HRESULT Replace(int32_t index, IGeodataXform* xform) override {
        if (!xform || !isMember(index) || sameObject<IGeodataXform, IGeodataXform>(xform, this)) return E_INVALIDARG;
        members[size_t(index)] = xform;
        return S_OK;
    }
    HRESULT Remove(int32_t index) override {
        if (!isMember(index)) return E_INVALIDARG;
        members.erase(members.begin() + index);
        return S_OK;
    }
    // Gives each projection the output reference of the member before it as its native reference.
    // The first member has no predecessor and is left alone. Insert, Replace and Remove do not
    // call this, so the references follow a change of the list only after Update.
    HRESULT Update() override {
        for (size_t i = 1; i < members.size(); ++i) {
            const auto projection = query<IProjectionXformSettings>(members[i]);
            if (!projection) continue;
            ComPtr<ISpatialReference> previousReference;
            RETURN_IF_FAILED(members[i - 1]->get_SpatialReference(&previousReference));
            RETURN_IF_FAILED(projection->putref_NativeSpatialReference(previousReference.get()));
        }
        return S_OK;
    }

    bool equals(const XformChain& other) const { return sameMembers(other); }
    HRESULT save(IStream* stream) const { return saveMembers(stream); }
    HRESULT load(IStream* stream) { return loadMembers(stream); }

private:
    bool isMember(int32_t index) const { return index >= 0 && size_t(index) < members.size(); }
};

class XformWrapper final : public PersistentObject<XformWrapper, CompositeXform<IXformWrapper>> {
public:
    static constexpr GUID classId = CLSID_XformWrapper;

    HRESULT putref_Xform(IGeodataXform* inner) override {
        if (sameObject<IGeodataXform, IGeodataXform>(inner, this)) return E_INVALIDARG;
        return guarded([&] {
            // The old member is dropped first, so there is never more than one. Null leaves the
            // wrapper empty, and it then transforms nothing.
            members.clear();
            if (inner) members.push_back(inner);
        });
    }
    HRESULT get_Xform(IGeodataXform** inner) override {
        return (members.empty() ? ComPtr<IGeodataXform>() : members.front()).copyTo(inner);
    }

    bool equals(const XformWrapper& other) const { return sameMembers(other); }
    HRESULT save(IStream* stream) const { return saveMembers(stream); }
    HRESULT load(IStream* stream) { return loadMembers(stream); }
};

const RegisterClass<XformChain> chainRegistration{CLSID_XformChain, L"XformChain"};
const RegisterClass<XformWrapper> wrapperRegistration{CLSID_XformWrapper, L"XformWrapper"};

}

}
