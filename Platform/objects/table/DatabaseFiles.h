#pragma once

inline namespace tessarin {

namespace tables {

// The name of an SQLite VFS that is safe for untrusted databases. Their journals may name any file as their super-journal, and SQLite
// deletes that file when it rolls the journal back. This VFS only accepts names of the form that SQLite gives to super-journals.
const char* databaseFiles();

}

}
