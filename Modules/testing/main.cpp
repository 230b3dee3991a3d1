#include <clocale>
#include <gtest/gtest.h>

int main(int count, char** arguments) {
    std::setlocale(LC_ALL, "");  // as desktop programs do
    testing::InitGoogleTest(&count, arguments);
    return RUN_ALL_TESTS();
}
