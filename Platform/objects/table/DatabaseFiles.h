#pragma once

inline namespace tessarin {

namespace tables {

// SQLite's way to files, by its name, for databases from elsewhere. Their journal may name any file as the one that a change of several
// databases shares, and SQLite deletes that when it plays the journal back. Here only names count that SQLite gives to such files.
const char* databaseFiles();

}

}
