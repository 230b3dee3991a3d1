/*
 * Checks whyNoSource and whyNoFile with tables of accepted and refused names. No server or
 * database is needed, because both functions look only at the text and at GDAL's configuration.
 * The refusals are told apart by a part of their text, so rewording a reason can break a test.
 */
#include "Modules/raster/gdal/SourceNames.h"
#include <cpl_conv.h>
#include <gmock/gmock.h>

inline namespace tessarin {

using testing::HasSubstr;

namespace {

// Turns null into an empty text, since a std::string must not be built from null and the matchers
// need a string.
std::string reasonAgainst(const std::string& name) {
    const char* const reason = whyNoSource(name);
    return reason ? reason : "";
}

}

// The database's library would look for one in the user's own file.
TEST(SourceNames, DatabasesOfAMosaicBringTheirPassword) {
    // Brackets and semicolons are refused only in where, so a password may contain them.
    for (const char* fine : {"PG:host=a dbname=b user='c' password='d(e);' schema='f' table='g h' mode=2 where='rid = 1'",
                             "PG:password=x dbname=a  table=b"})
        EXPECT_EQ(reasonAgainst(fine), "") << fine;
    // In "table='a password=x'" the quotes make one option of it all. Its key is table, so no
    // password is counted.
    for (const char* options : {"dbname=a", "password=", "password=''", "password='' x=1", "user= password=x", "user='' password=x",
                                "user=\tpassword=x", "sslpassword=x", "table='a password=x'", "application_name='a password=x'",
                                "user = password=x", "password=x password=y", "postgresql://a/b?c=d password=x", "PASSWORD=x"})
        EXPECT_THAT(reasonAgainst(std::string("PG:host=a ") + options), HasSubstr("a password of its own")) << options;
}

TEST(SourceNames, ConditionsOfAMosaicCallNoFunctions) {
    // The last condition is refused for its backslash, before the name is split into options.
    for (const std::string condition : {"true) and false", "lo_export(1, 2)", "true; DROP TABLE a", "\\' where=\\'"})
        EXPECT_THAT(reasonAgainst("PG:dbname=a password=b table=c where='" + condition + "'"), HasSubstr("must not call")) << condition;
}

TEST(SourceNames, LoginsAreForServersOfTheUser) {
    for (const char* name : {"NGW:http://a/resource/1", "daas:https://a/b"}) {
        EXPECT_EQ(reasonAgainst(name), "") << name;
        for (const char* login : {"NGW_USERPWD", "GDAL_DAAS_ACCESS_TOKEN"}) {
            // The login must be unset again below, or the next name would fail the check that
            // expects no reason.
            CPLSetThreadLocalConfigOption(login, "a:b");
            EXPECT_THAT(reasonAgainst(name), HasSubstr("cannot use the user's logins")) << name;
            CPLSetThreadLocalConfigOption(login, nullptr);
        }
    }
}

TEST(SourceNames, AddressesSendNoFiles) {
    const struct { const char* name; bool isHarmful; } names[] = {
        {"/vsicurl/http://a/b?header_file=c&proxy=d", false},
        {"/vsicurl?use_head=no&max_retry=3&url=http%3A%2F%2Fa%2Fb%3Fproxy%3Dc", false},
        {"/vsicurl?proxy=a&url=http://b", true},
        {"/vsicurl/?Header%5fFile=a&url=http://b", true},
        {"/vsicurl/url=http://b&header_file:a", true},
        {"/vsisparse//data/a.xml", true},
        {"/vsisparse//vsimem/http_1/a.xml", true},
        {"/vsikerchunk_json_ref/{/data/a.json}", true},
        {"/vsisparse//vsimem/sparse_0x12", false},
        {"/vsizip/a.zip/b.tif", false}};
    for (const auto& [name, isHarmful] : names) EXPECT_EQ(whyNoFile(name) != nullptr, isHarmful) << name;
}

}
