// Sets of named values in XML documents: an element "Names" and an element "Values" in the same order.
#pragma once
#include "platform.h"

HRESULT WriteNamedValues(IXMLSerializeData* data, BSTR typeName, IPropertySet* set);  // what XML cannot hold becomes an empty object
HRESULT ReadNamedValues(IXMLSerializeData* data, IPropertySet* set);  // added to what the set holds; S_OK too when the elements are missing
HRESULT SaveObjectOrName(IUnknown* object, IStream* stream, BOOL clearDirty);  // datasets without a stored form of their own as their full names
