#pragma once
#include <atomic>
#include <compare>
#include <concepts>
#include <cstddef>
#include <type_traits>
#include <utility>
#include "com/types.h"

inline namespace tessarin {

struct GUID {  // streams hold 16 bytes, the first three fields little-endian
    uint32_t Data1; uint16_t Data2, Data3; uint8_t Data4[8];
    friend constexpr bool operator==(const GUID&, const GUID&) = default;
    friend constexpr auto operator<=>(const GUID&, const GUID&) = default;
};
using IID = GUID;  using CLSID = GUID;  using REFIID = const GUID&;  using REFCLSID = const GUID&;
inline constexpr GUID GUID_NULL{};

constexpr GUID operator""_guid(const char* text, size_t length) {  // "{8-4-4-4-12}". constexpr, not consteval, because of g++ 12
    if (length != 38 || text[0] != '{' || text[37] != '}') throw "no identifier";
    uint8_t bytes[16]{};
    int digits = 0;
    for (int i = 1; i < 37; ++i) {
        const char c = text[i];
        if (c == '-') continue;
        const int value = c >= '0' && c <= '9' ? c - '0' : c >= 'A' && c <= 'F' ? c - 'A' + 10 : c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
        if (value < 0 || digits == 32) throw "no identifier";
        bytes[digits / 2] = uint8_t(bytes[digits / 2] << 4 | value);
        ++digits;
    }
    GUID guid{uint32_t(bytes[0]) << 24 | uint32_t(bytes[1]) << 16 | uint32_t(bytes[2]) << 8 | bytes[3],
              uint16_t(bytes[4] << 8 | bytes[5]), uint16_t(bytes[6] << 8 | bytes[7]), {}};
    for (int i = 0; i < 8; ++i) guid.Data4[i] = bytes[8 + i];
    return guid;
}

// The root of all interfaces. An object supports an interface if QueryInterface returns it; query<I>(object) calls QueryInterface.
struct IUnknown {
    static constexpr GUID iid = "{00000000-0000-0000-C000-000000000046}"_guid;
    virtual HRESULT QueryInterface(const GUID& iid, void** object) = 0;
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;
protected:
    ~IUnknown() = default;
};

// The single list of what a class implements: interfaces, or base classes with such a list of their own. A class that implements an
// interface also implements the one that it extends. Constructor arguments are passed to the first element of the list.
template <class First, class... Rest> class Implements : public First, public Rest... {
public:
    using Interfaces = Implements;

    template <class... Args> requires (!std::derived_from<std::remove_cvref_t<Args>, Implements> && ...)
    explicit Implements(Args&&... args) : First(std::forward<Args>(args)...) {}

    HRESULT QueryInterface(const GUID& iid, void** object) override = 0;
    uint32_t AddRef() override = 0;
    uint32_t Release() override = 0;

    IUnknown* asUnknown() {  // the object's identity; also for passing `this` as an IUnknown
        if constexpr (requires { typename First::Interfaces; }) return First::asUnknown();
        else return static_cast<First*>(this);
    }
    void* find(const GUID& iid) {  // null if the interface is not in the list; adds no reference
        void* found = findIn<First>(this, iid);
        ((found = found ? found : findIn<Rest>(this, iid)), ...);
        return found;
    }

private:
    template <class I> static void* findIn(I* object, const GUID& iid) {
        if constexpr (requires { typename I::Interfaces; }) return object->I::Interfaces::find(iid);
        else if (iid == I::iid) return object;
        else if constexpr (requires { typename I::Extends; }) return findIn<typename I::Extends>(object, iid);
        else return nullptr;
    }
};

class ReferenceCount {  // initially 1; a copied object has its own count
public:
    ReferenceCount() = default;
    ReferenceCount(const ReferenceCount&) {}
    ReferenceCount& operator=(const ReferenceCount&) { return *this; }
    uint32_t add() { return value.fetch_add(1, std::memory_order_relaxed) + 1; }
    uint32_t drop() { return value.fetch_sub(1, std::memory_order_acq_rel) - 1; }
private:
    std::atomic<uint32_t> value{1};
};

// Implements IUnknown for a class: QueryInterface, atomic reference counting, deletion with the last reference.
template <class Self, class... Bases> class ComObject : public Implements<Bases...> {
public:
    using Implements<Bases...>::Implements;
    virtual ~ComObject() = default;

    HRESULT QueryInterface(const GUID& iid, void** object) override {
        if (!object) return E_POINTER;
        *object = iid == IUnknown::iid ? this->asUnknown() : isSupported(iid) ? this->find(iid) : nullptr;
        if (!*object) return E_NOINTERFACE;
        this->AddRef();
        return S_OK;
    }
    uint32_t AddRef() override { return references.add(); }
    uint32_t Release() override {
        const uint32_t left = references.drop();
        if (left == 0) { references.add(); delete this; }  // a destructor may pass the object to others, who add and release references
        return left;
    }

private:
    bool isSupported(const GUID& iid) const {
        if constexpr (requires(const Self& self) { self.answers(iid); }) return static_cast<const Self*>(this)->answers(iid);
        else return true;
    }
    ReferenceCount references;
};

template <class T> class ComPtr {  // holds one reference to an object, or nothing
public:
    ComPtr() = default;
    ComPtr(std::nullptr_t) {}
    ComPtr(T* object) : pointer(object) { if (pointer) pointer->AddRef(); }
    ComPtr(const ComPtr& other) : ComPtr(other.pointer) {}
    ComPtr(ComPtr&& other) noexcept : pointer(other.detach()) {}
    template <class U> requires std::convertible_to<U*, T*> ComPtr(const ComPtr<U>& other) : ComPtr(static_cast<T*>(other.get())) {}
    ~ComPtr() { reset(); }
    ComPtr& operator=(ComPtr other) noexcept { std::swap(pointer, other.pointer); return *this; }
    static ComPtr adopt(T* object) { ComPtr result; result.pointer = object; return result; }  // takes ownership of the caller's reference

    T* get() const { return pointer; }
    T* operator->() const { return pointer; }
    T& operator*() const { return *pointer; }
    explicit operator bool() const { return pointer != nullptr; }
    T** operator&() { reset(); return &pointer; }  // for out-parameters: releases the old object first
    T* detach() { return std::exchange(pointer, nullptr); }  // passes the reference to the caller
    HRESULT copyTo(T** out) const {  // with a new reference; also copies null
        if (!out) return E_POINTER;
        if (pointer) pointer->AddRef();
        *out = pointer;
        return S_OK;
    }
    void reset() { if (T* old = detach()) old->Release(); }
private:
    T* pointer = nullptr;
};

template <class I, class T> ComPtr<I> query(T* object) {  // empty if the object is null or doesn't support I; accepts `this`
    void* found = nullptr;
    if (object) object->QueryInterface(I::iid, &found);
    return ComPtr<I>::adopt(static_cast<I*>(found));
}
template <class I, class T> ComPtr<I> query(const ComPtr<T>& object) { return query<I>(object.get()); }
// null equals null
template <class A, class B> bool sameObject(A* a, B* b) { return query<IUnknown>(a).get() == query<IUnknown>(b).get(); }
template <class T, class... Args> ComPtr<T> makeObject(Args&&... args) { return ComPtr<T>::adopt(new T(std::forward<Args>(args)...)); }

}
