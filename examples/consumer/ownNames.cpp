// Classes of the program with the same names as internal ones of the library. This file includes none of its headers, so that no compiler
// sees both; the library must still use its own.
#include <cstdlib>

struct File { File(); ~File(); bool Close(); int Read(void*, int); };
struct Path { Path(); ~Path(); };
struct String { String(); ~String(); };
struct Matrix { Matrix(); ~Matrix(); };

File::File() { std::abort(); }
File::~File() { std::abort(); }
bool File::Close() { std::abort(); }
int File::Read(void*, int) { std::abort(); }
Path::Path() { std::abort(); }
Path::~Path() { std::abort(); }
String::String() { std::abort(); }
String::~String() { std::abort(); }
Matrix::Matrix() { std::abort(); }
Matrix::~Matrix() { std::abort(); }
