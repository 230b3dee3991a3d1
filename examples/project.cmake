# Installed beside firstLook.cpp as its CMakeLists.txt. Where the library lies in no usual place: cmake -DCMAKE_PREFIX_PATH=PREFIX
cmake_minimum_required(VERSION 3.25)
project(FirstLook LANGUAGES CXX)
find_package(Tessarin REQUIRED)
add_executable(firstLook firstLook.cpp)
target_link_libraries(firstLook PRIVATE Tessarin::Library)
