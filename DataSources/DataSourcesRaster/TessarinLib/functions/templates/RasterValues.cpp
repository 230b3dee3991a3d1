/*
 * Turns what a template stores for a raster input, be it an object, text, a number, JSON or a
 * list, into one raster value. GetRasterValue hands a copy of the input to a RasterValueReader,
 * which unwraps a variable, chooses a reading by the type of the content and stores the result.
 * Lists go to GetRasterArray, which calls GetRasterValue again for the elements, so the two are
 * mutually recursive. The flags for lists and scalars decide which readings are allowed on the
 * way. Text and JSON locations are opened through the dataset opener.
 */
#include "functions/templates/RasterValues.h"
#include "frame/Conversions.h"
#include "objects/property/ValueObject.h"
#include "util/JsonObjects.h"
#include "util/RasterInputs.h"

inline namespace tessarin {

namespace {

constexpr const wchar_t* defaultName = L"Raster";

// Objects read from JSON call this code again for every raster in them, and each is tried as several types: without a limit, the failures
// of one unreadable raster deep inside would multiply with every level above it.
class JsonAttempt {
public:
    // The outermost attempt on a thread resets the count and nested ones add to it. The destructor
    // also runs when reading throws, so the depth is back at zero for the next input.
    JsonAttempt() { if (depth++ == 0) failures = 0; }
    ~JsonAttempt() { --depth; }
    template <class Read> HRESULT run(Read&& read) {
        // Past either limit the read is not started and counts as one more failure. Successful
        // reads do not use up the limit, however many there are.
        const HRESULT result = depth <= 100 && failures <= 1000 ? read() : E_FAIL;
        failures += FAILED(result);
        return result;
    }

private:
    static inline thread_local int depth = 0, failures = 0;
};

// The status of OpenObject is dropped, so callers can only test the pointer: null means that there
// was no opener or that nothing was opened.
ComPtr<IUnknown> openText(const wchar_t* text) {
    const auto opener = createObject<IDatasetOpener>(CLSID_DatasetOpener);
    ComPtr<IUnknown> object;
    if (opener) opener->OpenObject(BString(text), &object);
    return object;
}

HRESULT createVariable(const wchar_t* name, ComPtr<IRasterFunctionVariable>& variable) {
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterFunctionVariable, variable));
    return variable->put_Name(BString(name));
}

// `object` is set before the value is put into the holder, so callers must go by the status and
// not by the pointer.
HRESULT createHolder(const Variant& value, ComPtr<IUnknown>& object) {
    ComPtr<IValueHolder> holder;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_ValueHolder, holder));
    object = query<IUnknown>(holder);
    return holder->put_Value(value);
}

// The text is taken by value because its commas are replaced: "2,5" is tested as "2.5". The
// conversion decides alone, so "-3e2" is a number too.
bool isNumber(String text) {
    Variant number;
    text.Replace(L',', L'.');
    const Variant value(text);
    return SUCCEEDED(VariantChangeTypeEx(&number, &value, LOCALE_USER_DEFAULT, 0, VT_R8));
}

// One number, or several separated by spaces; an empty value if the string contains anything else. An empty string gives 0.
Variant numbersIn(const wchar_t* text) {
    const DelimitedList parts(text, L" ");
    // One part that is not a number rejects the whole text: "1 2 x" gives an empty value, and
    // readText then keeps the text as it is.
    if (!std::all_of(parts.begin(), parts.end(), isNumber)) return {};
    if (parts.Count() < 2) return parts.Count() == 0 ? 0.0 : ToDouble(parts.Item(0));
    const SAFEARRAYBOUND bound{uint32_t(parts.Count()), 0};
    Variant array;
    array.parray = SafeArrayCreate(VT_R8, 1, &bound);
    if (!array.parray) throw std::bad_alloc();
    array.vt = VT_ARRAY | VT_R8;
    void* data = nullptr;
    SafeArrayAccessData(array.parray, &data);
    std::transform(parts.begin(), parts.end(), static_cast<double*>(data), [](const String& part) { return ToDouble(part); });
    return array;
}

bool isFeatureService(const String& address) {
    return (address.BeginsWithNoCase(L"http://") || address.BeginsWithNoCase(L"https://")) && address.FindNoCase(L"/FeatureServer") >= 0;
}

bool isRaster(IUnknown* object) { return query<IRasterDataset>(object) || query<IRaster>(object) || query<IName>(object); }

// Reads a single value. `variable` is filled on the way and changes what later steps store, so an
// instance must not be used for a second value.
class RasterValueReader {
public:
    RasterValueReader(IRasterFunctionTemplateMapper* mapper, bool listsBecomeArrays, bool takesScalars, VARIANT* result)
        : mapper(mapper), listsBecomeArrays(listsBecomeArrays), takesScalars(takesScalars), result(result) {}

    HRESULT read(const Variant& value) {
        if (query<IFunctionTemplate>(value.Object()) || (takesScalars && IsScalarObject(value))) return store(value);
        variable = query<IRasterFunctionVariable>(value.Object());
        if (!variable) return takesScalars && value.IsNumeric() ? store(value) : readContent(value);
        Variant content;
        variable->get_Value(content.Out());
        // The variable is stored here, not its content, so a scalar such as 2.5 keeps the name it
        // was given.
        if (takesScalars && (IsScalarObject(content) || content.IsNumeric())) return store(value);
        if (!content.IsEmpty()) return readContent(content);
        BString name;
        // A variable without content is answered with a new one of the same name that is marked as
        // a dataset; the caller's object stays unchanged.
        variable->get_Name(&name);
        return CreateRasterValue(name, result);
    }

private:
    HRESULT store(const Variant& value) { return VariantCopy(result, &value); }

    HRESULT readContent(const Variant& value) {
        if (value.IsText()) return readText(value.Text());
        const auto object = value.Object();
        if (const auto list = query<IJSONArray>(object)) return readList(list.get());
        // The temporary lives until the end of the return statement, so the depth covers
        // everything that readJson calls.
        if (const auto json = query<IJSONObject>(object)) return JsonAttempt().run([&] { return readJson(json); });
        if (listsBecomeArrays && query<IRasterArray>(object)) return readArray(object.get());
        // Other objects stay inside their variable. Text and lists, handled above, are stored
        // without it: a variable around a path that opens becomes the dataset itself.
        if (object && variable) return store(Variant(variable));
        return isRaster(object.get()) ? store(value) : CreateRasterValue(defaultName, result);
    }

    // A leading "$" marks a placeholder: "$$" becomes the variable "Raster" and "$dem" the
    // variable "dem". "$1" stays text, and arrayElement makes a variable of it if it stands in a
    // list.
    HRESULT readText(const String& text) {
        if (text[0] == L'$') {
            if (text == L"$$") return CreateRasterValue(defaultName, result);
            return text[1] >= L'0' && text[1] <= L'9' ? store(Variant(text)) : CreateRasterValue(text.Mid(1), result);
        }
        // Opening comes before the test for numbers, so a text like "7" is a number only if no
        // dataset opens under it.
        if (const auto object = openText(text)) return store(Variant(object));
        const Variant numbers = takesScalars ? numbersIn(text) : Variant();
        if (numbers.IsEmpty()) return store(Variant(text));  // a path that does not open now: it is reported when the function is bound
        ComPtr<IUnknown> holder;
        RETURN_IF_FAILED(createHolder(numbers, holder));
        return store(Variant(holder));
    }

    HRESULT readArray(IUnknown* list) {
        ComPtr<IArray> rasters;
        const HRESULT status = GetRasterArray(list, mapper, takesScalars, &rasters);
        return status == S_OK ? store(Variant(rasters)) : status;
    }

    // Where lists do not become arrays, only lists of numbers can be read, and only with
    // takesScalars: [1, 2.5] gives doubles, [1, 2] longs, and ["a"] fails.
    HRESULT readList(IJSONArray* list) {
        if (listsBecomeArrays) return readArray(list);
        if (!takesScalars) return E_FAIL;
        ComPtr<IUnknown> numbers;
        if (IsArrayDouble(list)) numbers = query<IUnknown>(ToDoubleArray(list));
        else if (IsArrayLong(list)) numbers = query<IUnknown>(ToLongArray(list));
        return numbers ? store(Variant(numbers)) : E_FAIL;
    }

    // Tries a template first, then an object of any type, and last a location. If the object is a
    // variable whose value is JSON again, that inner JSON is read as the location and the variable
    // is kept to receive the dataset.
    HRESULT readJson(ComPtr<IJSONObject> json) {
        const auto converter = createObject<IRasterJSONConverter>(CLSID_RasterJSONConverter);
        ComPtr<IUnknown> object;
        if (converter && converter->ToObject(json.get(), L"RasterFunctionTemplate"_bstr, &object) == S_OK) return store(Variant(object));
        if (converter && converter->ToObject(json.get(), nullptr, &object) == S_OK) {
            variable = query<IRasterFunctionVariable>(object);
            if (!variable) return store(Variant(object));
            Variant content;
            variable->get_Value(content.Out());
            const auto inner = query<IJSONObject>(content.Object());
            if (!inner) return fillVariable(content);
            json = inner;
        }
        return readLocation(json);
    }

    // The content is replaced only if it opens or can be read as a list. Otherwise the variable
    // keeps what it had and is stored all the same, so a value of 3 stays 3.
    HRESULT fillVariable(const Variant& content) {
        if (content.IsText()) {
            if (const auto object = openText(content.Text())) variable->put_Value(Variant(object));
        }
        else if (content.Object() && listsBecomeArrays) {
            ComPtr<IArray> rasters;
            if (GetRasterArray(content.Object().get(), mapper, takesScalars, &rasters) == S_OK) variable->put_Value(Variant(rasters));
        }
        return store(Variant(variable));
    }

    // {"url": ...}, also inside a member "Raster". The opener receives the whole JSON text: it may contain more than the URL.
    HRESULT readLocation(ComPtr<IJSONObject> json) {
        ComPtr<IJSONObject> member;
        // Only one level is unwrapped. In {"Raster": {"Raster": {"url": ...}}} the object reached
        // here has neither "url" nor "uri", so no address is found.
        if (json->GetObject(L"Raster"_bstr, &member, nullptr) == S_OK && member) json = member;
        Variant address;
        ComPtr<IUnknown> object;
        if (json->GetValue(L"url"_bstr, address.Out(), nullptr) != S_OK) json->GetValue(L"uri"_bstr, address.Out(), nullptr);
        if (address.IsText()) {
            BString text;
            json->ToText(0, &text);
            object = openText(text);
            // A feature service that does not open is an error even inside a variable. With other
            // addresses the variable is stored with its JSON still as the value.
            if (!object && isFeatureService(address.Text())) return E_FAIL;
        }
        if (!variable) return object ? store(Variant(object)) : E_FAIL;
        // This changes the variable in place; if it came with the input, the caller's object now
        // holds the dataset.
        if (object) variable->put_Value(Variant(object));
        return store(Variant(variable));
    }

    IRasterFunctionTemplateMapper* mapper;
    const bool listsBecomeArrays, takesScalars;
    VARIANT* result;
    ComPtr<IRasterFunctionVariable> variable;  // the placeholder that the value belongs to
};

// The elements of a list of any kind; false for any other object.
bool elementsOf(IUnknown* list, std::vector<Variant>& elements) {
    int32_t count = 0;
    // `count` is captured by reference, so get_Count must run before `each`. The slot is added
    // before it is read: an element that cannot be read stays empty and the later ones keep their
    // index.
    const auto each = [&](auto&& read) {
        for (int32_t i = 0; i < count; ++i) read(i, elements.emplace_back());
        return true;
    };
    if (const auto json = query<IJSONArray>(list)) {
        json->get_Count(&count);
        return each([&](int32_t i, Variant& value) { json->GetValue(i, value.Out(), nullptr); });
    }
    if (const auto texts = query<IStringArray>(list)) {
        texts->get_Count(&count);
        return each([&](int32_t i, Variant& value) {
            BString text;
            texts->get_Element(i, &text);
            value = Variant(static_cast<const wchar_t*>(text));
        });
    }
    const auto objects = query<IRasterArray>(list) ? query<IArray>(list) : nullptr;
    if (!objects) return false;
    objects->get_Count(&count);
    return each([&](int32_t i, Variant& value) {
        ComPtr<IUnknown> object;
        objects->get_Element(i, &object);
        value = Variant(object);
    });
}

// The array element for a raster value; null for one that is omitted.
HRESULT arrayElement(const Variant& raster, bool takesScalars, ComPtr<IUnknown>& element) {
    element = raster.Object();
    if (element) return S_OK;
    // Of the texts with "$", readText leaves only numbered ones such as "$2" as text. The variable
    // keeps the "$" in its name and is not marked as a dataset.
    if (raster.IsText() && raster.bstrVal && *raster.bstrVal == L'$') {
        ComPtr<IRasterFunctionVariable> variable;
        RETURN_IF_FAILED(createVariable(raster.bstrVal, variable));
        element = query<IUnknown>(variable);
        return S_OK;
    }
    // With takesScalars, text that is neither a dataset nor numbers goes into a holder too; only
    // without it is the text treated as a path below.
    if (raster.IsNumeric() || (takesScalars && raster.IsText())) return createHolder(raster, element);
    // a path that does not open now keeps its position, and is reported when the function is bound
    if (raster.IsText()) element = DatasetNameAt(raster.Text());
    return S_OK;
}

}

HRESULT OpenDatasetFromLocation(const wchar_t* location, IDataset** dataset) {
    RETURN_IF_FAILED(answer(nullptr, dataset));
    const auto opener = createObject<IDatasetOpener>(CLSID_DatasetOpener);
    return opener ? opener->OpenDataset(Variant(location), dataset) : E_OUTOFMEMORY;
}

HRESULT CreateRasterValue(const wchar_t* name, VARIANT* value) {
    if (!value) return E_POINTER;
    ComPtr<IRasterFunctionVariable> variable;
    RETURN_IF_FAILED(createVariable(name, variable));
    RETURN_IF_FAILED(variable->put_IsDataset(VARIANT_TRUE));
    *value = Variant(variable).Detach();
    return S_OK;
}

HRESULT GetRasterValue(VARIANT value, IRasterFunctionTemplateMapper* mapper, int32_t listsBecomeArrays, int32_t takesScalars,
                       VARIANT* result) {
    if (!result) return E_POINTER;
    return guarded([&] {
        const Variant input(value);  // it may be the value that `result` replaces
        // CreateRasterValue overwrites its target without freeing it, so the old content has to go
        // here, after the copy was made.
        VariantClear(result);
        return RasterValueReader(mapper, listsBecomeArrays, takesScalars, result).read(input);
    });
}

HRESULT GetRasterArray(IUnknown* list, IRasterFunctionTemplateMapper* mapper, int32_t takesScalars, IArray** rasters) {
    RETURN_IF_FAILED(answer(nullptr, rasters));
    return guarded([&]() -> HRESULT {
        std::vector<Variant> elements;
        if (!elementsOf(list, elements)) return S_FALSE;
        ComPtr<IArray> array;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, array));
        if (elements.empty()) {  // a placeholder for rasters that are given later
            ComPtr<IRasterFunctionVariable> variable;
            RETURN_IF_FAILED(createVariable(L"$$", variable));
            RETURN_IF_FAILED(array->Add(variable.get()));
        }
        for (const Variant& value : elements) {
            Variant raster;
            ComPtr<IUnknown> element;
            // Lists inside the list do not become arrays: with takesScalars, [[1, 2], [3]] gives
            // two arrays of longs, without it the call fails. One element that fails makes the
            // whole list fail.
            RETURN_IF_FAILED(GetRasterValue(value, mapper, 0, takesScalars, &raster));
            RETURN_IF_FAILED(arrayElement(raster, takesScalars, element));
            if (element) RETURN_IF_FAILED(array->Add(element.get()));
        }
        return array.copyTo(rasters);
    });
}

// Looks only at the value itself. A variable around a holder gives false, which is why
// RasterValueReader::read also asks about the variable's content.
bool IsScalarObject(VARIANT value) {
    IUnknown* object = value.vt == VT_UNKNOWN ? value.punkVal : nullptr;
    return query<IValueHolder>(object) || query<IDoubleArray>(object) || query<ILongArray>(object);
}

}
