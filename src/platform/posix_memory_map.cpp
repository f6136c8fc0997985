#include <elf.h>
#include <link.h>
#include <malloc.h>

#include <algorithm>
#include <cerrno>
#include <cinttypes>
#include <cstdio>
#include <fstream>
#include <new>

#include "platform/memory.h"
#include "platform/posix_services.h"
#include "platform/posix_system_files.h"
#include "platform/process.h"
#include "platform/services.h"

namespace platform {

std::vector<MemoryRegion> memory_regions() {
  std::vector<MemoryRegion> regions;
  const std::string map = read_whole_file("/proc/self/maps");
  for (std::string_view rest = map; !rest.empty();) {
    // 7f0a1c000000-7f0a1c021000 rw-p 00000000 00:00 0      [heap]
    const std::string line(take_until('\n', &rest));
    MemoryRegion region = {};
    char access[4];
    int source = 0;
    std::sscanf(line.c_str(), "%" SCNx64 "-%" SCNx64 " %4c %*s %*s %*s %n", &region.begin,
                &region.end, access, &source);
    if (source == 0) continue;
    region.readable = access[0] == 'r';
    region.writable = access[1] == 'w';
    region.executable = access[2] == 'x';
    region.shared = access[3] == 's';
    region.source = line.substr(static_cast<std::size_t>(source));
    regions.push_back(region);
  }
  return regions;
}

bool has_free_range(u64 size) {
  u64 end = 0;
  for (const MemoryRegion& region : memory_regions()) {
    if (region.begin >> 63 != 0) break;  // the system's own half
    if (region.begin - end >= size) return true;
    end = region.end;
  }
  return false;
}

std::vector<LoadedModule> loaded_modules() {
  std::vector<LoadedModule> modules;
  const auto add = [](dl_phdr_info* info, std::size_t, void* list) {
    u64 size = 0;
    for (int i = 0; i < info->dlpi_phnum; ++i) {
      const ElfW(Phdr)& part = info->dlpi_phdr[i];
      if (part.p_type == PT_LOAD) size = std::max<u64>(size, part.p_vaddr + part.p_memsz);
    }
    try {
      static_cast<std::vector<LoadedModule>*>(list)->push_back(
          {info->dlpi_name, info->dlpi_addr, size});
      return 0;
    } catch (const std::bad_alloc&) {  // the loader holds its lock around this call
      return ENOMEM;
    }
  };
  if (dl_iterate_phdr(add, &modules) == ENOMEM) throw std::bad_alloc();
  if (!modules.empty()) modules.front().path = program_path();  // which the list leaves empty
  return modules;
}

std::vector<ModuleSection> module_sections(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  const auto read = [&file](u64 place, void* target, std::size_t size) {
    file.seekg(static_cast<std::streamoff>(place));
    return static_cast<bool>(
        file.read(static_cast<char*>(target), static_cast<std::streamsize>(size)));
  };
  ElfW(Ehdr) header;
  if (!read(0, &header, sizeof header) || header.e_shentsize != sizeof(ElfW(Shdr))) return {};
  std::vector<ElfW(Shdr)> entries(header.e_shnum);
  if (!read(header.e_shoff, entries.data(), entries.size() * sizeof(ElfW(Shdr)))) return {};
  if (header.e_shstrndx >= entries.size()) return {};

  const u64 names = entries[header.e_shstrndx].sh_offset;
  std::vector<ModuleSection> sections;
  for (const ElfW(Shdr) & entry : entries) {
    if ((entry.sh_flags & SHF_ALLOC) == 0) continue;  // not loaded
    ModuleSection& section = sections.emplace_back();
    file.seekg(static_cast<std::streamoff>(names + entry.sh_name));
    std::getline(file, section.name, '\0');
    section.address = entry.sh_addr;
    section.size = entry.sh_size;
  }
  return sections;
}

HeapFigures posix_heap_figures() {
  const struct mallinfo2 info = mallinfo2();
  return {info.arena + info.hblkhd, info.uordblks + info.hblkhd};
}

}  // namespace platform
