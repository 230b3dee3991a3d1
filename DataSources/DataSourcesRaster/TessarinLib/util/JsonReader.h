#pragma once
#include <string>
#include <string_view>
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Reads a JSON text through getters with defaults.
class TESSARIN_API JSON {
public:
    explicit JSON(std::string_view text);
    explicit JSON(const String& text);
    explicit JSON(const BString& text);

    bool isValid() const { return valid; }
    ComPtr<IJSONObject> get() const { return object; }
    bool getBool(std::wstring_view key, bool fallback) const;
    int getInt(std::wstring_view key, int fallback) const;
    double getDouble(std::wstring_view key, double fallback) const;
    std::wstring getString(std::wstring_view key, std::wstring fallback);
    String getBString(std::wstring_view key, const String& fallback);
    // Writes the numbers to `values`, from index `position` on, and enlarges the vector if necessary.
    void getDoubleList(std::wstring_view key, std::vector<double>& values, size_t position) const;
private:
    bool valid = false;
    ComPtr<IJSONObject> object;
};

}
