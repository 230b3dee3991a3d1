// How sets of named values are stored: as a record, and in XML documents as an element "Names" and an element "Values" in the same order.
#pragma once
#include "platform.h"

HRESULT SaveNamedValues(IUnknown* storable, IStream* stream, BOOL clearDirty);  // a set in the form that ConvertFunctionArgument gives it
HRESULT LoadNamedValues(IStream* stream, ComPtr<IPropertySet>& set);  // stays as it was when that fails
HRESULT SaveObjectOrName(IUnknown* object, IStream* stream, BOOL clearDirty);  // datasets without a stored form of their own as their full names

HRESULT WriteNamedValues(IXMLSerializeData* data, BSTR typeName, IPropertySet* set);  // what XML cannot hold becomes an empty object
HRESULT ReadNamedValues(IXMLSerializeData* data, IPropertySet* set);  // added to what the set holds; S_OK too when the elements are missing
