// Values of every type as text of an XML element, and back.
#pragma once
#include <string_view>
#include <pugixml.hpp>
#include "com/variant.h"

inline namespace tessarin {

// The element's xsi:type, under whatever prefix; empty when it has none.
std::string_view typeOf(const pugi::xml_node& element);

// Writes the type (xsi:type) and content of a value; an object as the Base64 of its saved bytes. E_INVALIDARG for what has no text form.
HRESULT writeXmlValue(pugi::xml_node element, const VARIANT& value);
// S_FALSE when the element's type is none of a plain value: it is an object then, or has no type and is text.
HRESULT readXmlValue(const pugi::xml_node& element, Variant& value);

}
