// files.h
// Streams, descriptors and directories. No call is repeated after a signal: EINTR is an answer.
// What is opened gets a number from 3 on, also where a standard stream is closed.
#pragma once

#include <cstdio>
#include <string>
#include <vector>

#include "platform/types.h"

namespace platform {

// Where programs keep the settings that hold for all users of the machine.
constexpr char16_t kSettingsDirectory[] = u"/etc/zop";

// On failure null or -1, and errno in runtime numbers. An old stream is closed and opened anew;
// child programs inherit it when it is one of the three standard streams.
std::FILE* open_file(const char* path, const char* mode, std::FILE* old_stream = nullptr);

// What a file of settings holds, as a stream in memory in place of the given one, which may be
// null. While somebody rewrites the file, it waits a few milliseconds: half of one could lack the
// line that asks for protection. Null, with errno, when the file cannot be read.
std::FILE* settled_copy(std::FILE* file);

enum OpenFlag : int {
  OPEN_READ = 0,
  OPEN_WRITE = 1,
  OPEN_READ_WRITE = 2,
  OPEN_APPEND = 8,
  OPEN_CREATE = 0x100,
  OPEN_TRUNCATE = 0x200,
  OPEN_EXCLUSIVE = 0x400,
};
int open_descriptor(const char* path, int flags, int permissions);
i64 file_size(std::FILE* stream);  // -1 when it cannot be had
bool is_open(std::FILE* stream);   // false when its descriptor has been closed
// The bytes written or read, or -1 and errno in runtime numbers.
i64 write_descriptor(int descriptor, const void* buffer, std::size_t size);
i64 read_descriptor(int descriptor, void* buffer, std::size_t size);
enum class FileKind { kNone, kDirectory, kOther };
FileKind file_kind(const char* path);

// The files that the library finds or makes by itself, in folders where others may write. Opening
// them never waits, takes regular files only, and follows only links of those whom it trusts, which
// may lead to a file of anybody. These are the own user and root. For files to read they are also
// the folder's owner and, unless everybody may write there, whoever has put them there; but not in
// a program that has the rights of another user than the one who has started it.
enum class FoundFile {
  kTables,    // to read, whoever owns it
  kSettings,  // to read; leads a logon, so that it must belong to somebody trusted

  // To append to. Where a link of the own user or of root leads, these may be anything but a
  // folder, and nobody waits for a pipe's reader. A link to /dev/stdout or /dev/stderr means that
  // stream of the process, and may belong to whoever may own settings.
  kLog,          // users may share it
  kOwnLog,       // holds what a program sends and receives: made for the own user and, as the umask
                 // allows, his group; must belong to him or root
  kPartnersLog,  // the same, for what only a partner has asked for: made for the own user alone
};

// Tells files apart; all 0 for none.
struct FileId {
  u64 device, number;
  bool operator==(const FileId&) const = default;
};
FileId file_id(const char* path);

// As open_file; errno is EPERM for what a stranger has put where everybody may write, and for his
// files to append to. What is appended never goes into another file, should the host close the
// descriptor and get its number for one of its own: writing then fails. So does, without a signal,
// what goes beyond the user's limit for files, and without waiting what finds no room in a pipe or
// socket.
std::FILE* open_found_file(const char* path, FoundFile kind);
// Empties a file, but nothing behind a link.
void empty_found_file(const char* path);
bool free_disk_space(const char* path, u64* bytes);  // that users may take
// The names in a directory, "." and ".." included; 0, or an error in runtime numbers, which
// leaves the list as it was.
i32 read_directory(const char* path, std::vector<std::string>* names);

}  // namespace platform
