#include "util/Addresses.h"
#include <algorithm>
#include <cwchar>

inline namespace tessarin {

String WithoutSecrets(const String& address) {
    const int32_t scheme = address.Find(L"://"), host = scheme + 3;
    if (scheme < 0) return address;
    int32_t hostEnd = host;
    while (address[hostEnd] && !wcschr(L"/?#", address[hostEnd])) ++hostEnd;
    String authority = address.Mid(host, hostEnd - host);
    const int32_t query = address.Find(L'?', hostEnd);
    String result = address.Left(host) + authority.Mid(authority.ReverseFind(L'@') + 1)
                    + address.Mid(hostEnd, query < 0 ? -1 : query - hostEnd);
    if (query < 0) return result;

    const wchar_t* const secrets[] = {L"sig", L"token", L"secret", L"password", L"pwd", L"user", L"key", L"credential", L"auth", L"policy"};
    const wchar_t* separator = L"?";
    for (const String& parameter : DelimitedList(address.Mid(query + 1), L'&')) {
        const String name = DelimitedList(parameter, L'=').Item(0);
        if (std::any_of(std::begin(secrets), std::end(secrets), [&](const wchar_t* secret) { return name.FindNoCase(secret) >= 0; }))
            continue;
        result += separator;
        result += parameter;
        separator = L"&";
    }
    return result;
}

}
