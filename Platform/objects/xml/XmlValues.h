// Converts values of any type to the text of an XML element, and back.
#pragma once
#include <string_view>
#include <pugixml.hpp>
#include "com/variant.h"

inline namespace tessarin {

// The element's xsi:type, with any prefix; empty if it has none.
std::string_view typeOf(const pugi::xml_node& element);

// Writes the type (xsi:type) and content of a value; an object as the Base64 of its saved bytes. E_INVALIDARG for values without text form.
HRESULT writeXmlValue(pugi::xml_node element, const VARIANT& value);
// S_FALSE if the element does not have the type of a plain value: it is then an object, or text without a type.
HRESULT readXmlValue(const pugi::xml_node& element, Variant& value);

}
