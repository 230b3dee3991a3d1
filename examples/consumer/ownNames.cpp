// Classes of the program that are named like ones inside the library. They stand in a source file that includes nothing of it, so no
// compiler sees both; the library must go on using its own.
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
