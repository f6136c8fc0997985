#include <cxxabi.h>
#include <dlfcn.h>
#include <link.h>
#include <signal.h>
#include <unwind.h>

#include <cstdlib>
#include <fstream>
#include <map>

#include "platform/diagnostics.h"
#include "platform/lock.h"
#include "platform/threads.h"

namespace platform {
namespace {

constexpr std::size_t kMostFrames = 100;

struct RawFrame {
  u64 code;  // an address inside the call that the frame waits for
  u64 address;
};

_Unwind_Reason_Code add_frame(_Unwind_Context* context, void* argument) {
  auto* frames = static_cast<std::vector<RawFrame>*>(argument);
  if (_Unwind_GetIP(context) == 0 || frames->size() > kMostFrames) return _URC_END_OF_STACK;
  frames->push_back({_Unwind_GetIP(context), _Unwind_GetCFA(context)});
  return _URC_NO_REASON;
}

struct FrameSearch {
  u64 frame;
  bool is_passed = false;
  bool meets_signal = false;
};

_Unwind_Reason_Code look_at_frame(_Unwind_Context* context, void* argument) {
  auto& search = *static_cast<FrameSearch*>(argument);
  int is_struck = 0;  // by a signal, whose handler is below
  const u64 code = _Unwind_GetIPInfo(context, &is_struck);
  search.meets_signal |= is_struck != 0;
  search.is_passed |= _Unwind_GetCFA(context) > search.frame;
  return code == 0 || search.meets_signal ? _URC_END_OF_STACK : _URC_NO_REASON;
}

std::string demangled(const char* name) {
  char* plain = abi::__cxa_demangle(name, nullptr, nullptr, nullptr);
  const std::string result = plain != nullptr ? plain : name;
  std::free(plain);
  return result;
}

std::string file_name(const std::string& path) { return path.substr(path.rfind('/') + 1); }

// ---- Symbol tables ---------------------------------------------------------------------------
// The loader knows the functions that other files may call. All others, which are most of a
// library's, stand only in the file's own table.
using FileHeader = ElfW(Ehdr);
using SectionHeader = ElfW(Shdr);
using Symbol = ElfW(Sym);

struct SymbolTable {
  std::vector<Symbol> symbols;
  std::vector<char> names;

  // The function at an address in the file; null when there is none.
  const char* function_at(u64 address) const {
    for (const Symbol& symbol : symbols) {
      const bool is_function = (symbol.st_info & 15) == STT_FUNC;
      if (is_function && address - symbol.st_value < symbol.st_size &&
          symbol.st_name < names.size()) {
        return names.data() + symbol.st_name;
      }
    }
    return nullptr;
  }
};

// A part of a file; empty when the file is shorter.
template <class Record>
std::vector<Record> read_records(std::ifstream& file, u64 offset, u64 bytes) {
  std::vector<Record> records(bytes / sizeof(Record));
  file.seekg(static_cast<std::streamoff>(offset));
  file.read(reinterpret_cast<char*>(records.data()),
            static_cast<std::streamsize>(records.size() * sizeof(Record)));
  if (!file) records.clear();
  return records;
}

SymbolTable read_symbol_table(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  FileHeader header;
  if (!file.read(reinterpret_cast<char*>(&header), sizeof header)) return {};
  const auto sections =
      read_records<SectionHeader>(file, header.e_shoff, header.e_shnum * sizeof(SectionHeader));
  for (const SectionHeader& section : sections) {
    if (section.sh_type != SHT_SYMTAB || section.sh_link >= sections.size()) continue;
    const SectionHeader& names = sections[section.sh_link];
    SymbolTable table{read_records<Symbol>(file, section.sh_offset, section.sh_size),
                      read_records<char>(file, names.sh_offset, names.sh_size)};
    table.names.push_back(0);
    return table;
  }
  return {};
}

constinit Lock symbols_lock = {};

std::map<std::string, SymbolTable>& symbol_tables() REQUIRES(symbols_lock) {
  static auto* const tables = new std::map<std::string, SymbolTable>;
  return *tables;
}

std::string function_in(const link_map& file, u64 address) {
  // The program itself has no name there.
  const std::string path = *file.l_name != 0 ? file.l_name : "/proc/self/exe";
  LockGuard guard(symbols_lock);
  auto& tables = symbol_tables();
  auto entry = tables.find(path);
  if (entry == tables.end()) entry = tables.emplace(path, read_symbol_table(path)).first;
  const char* name = entry->second.function_at(address - file.l_addr);
  return name != nullptr ? demangled(name) : "";
}

}  // namespace

bool has_left_frame(const void* frame) {
  // A handler on a stack of its own, from which there may be no way back to what it has struck.
  stack_t stack;
  if (sigaltstack(nullptr, &stack) == 0 && (stack.ss_flags & SS_ONSTACK) != 0) return false;
  FrameSearch search = {reinterpret_cast<u64>(frame)};
  _Unwind_Backtrace(look_at_frame, &search);
  return search.is_passed && !search.meets_signal;
}

std::vector<StackFrame> call_stack() {
  std::vector<RawFrame> raw;
  _Unwind_Backtrace(add_frame, &raw);
  std::vector<StackFrame> frames;
  for (std::size_t i = 1; i < raw.size(); ++i) {  // without this function
    StackFrame& frame = frames.emplace_back();
    frame.address = raw[i].address;
    if (i + 1 < raw.size()) frame.return_address = raw[i + 1].code;
    // The address is that behind the call, which may belong to the next function.
    const u64 code = raw[i].code - 1;
    Dl_info info;
    void* file = nullptr;
    if (dladdr1(reinterpret_cast<void*>(code), &info, &file, RTLD_DL_LINKMAP) == 0) continue;
    if (info.dli_fname != nullptr) frame.module = file_name(info.dli_fname);
    frame.function = info.dli_sname != nullptr ? demangled(info.dli_sname)
                                               : function_in(*static_cast<link_map*>(file), code);
  }
  return frames;
}

u64 module_base(u64 address) {
  Dl_info info;
  if (dladdr(reinterpret_cast<void*>(address), &info) == 0) return 0;
  return reinterpret_cast<u64>(info.dli_fbase);
}

void release_symbol_tables() {
  LockGuard guard(symbols_lock);
  symbol_tables().clear();
}

}  // namespace platform
