#include <elf.h>
#include <link.h>
#include <malloc.h>

#include <algorithm>
#include <fstream>
#include <sstream>

#include "platform/memory.h"
#include "platform/platform.h"
#include "platform/posix_services.h"

namespace platform {

std::vector<MemoryRegion> memory_regions() {
  std::vector<MemoryRegion> regions;
  std::ifstream map("/proc/self/maps");
  // 7f0a1c000000-7f0a1c021000 rw-p 00000000 00:00 0      [heap]
  for (std::string line; std::getline(map, line);) {
    std::istringstream fields(line);
    MemoryRegion region = {};
    char dash;
    std::string access, offset, device, file;
    fields >> std::hex >> region.begin >> dash >> region.end >> access >> offset >> device >> file;
    if (!fields || access.size() != 4) continue;
    region.readable = access[0] == 'r';
    region.writable = access[1] == 'w';
    region.executable = access[2] == 'x';
    region.shared = access[3] == 's';
    std::getline(fields >> std::ws, region.source);
    regions.push_back(region);
  }
  return regions;
}

std::vector<LoadedModule> loaded_modules() {
  std::vector<LoadedModule> modules;
  const auto add = [](dl_phdr_info* info, std::size_t, void* list) {
    u64 size = 0;
    for (int i = 0; i < info->dlpi_phnum; ++i) {
      const ElfW(Phdr)& part = info->dlpi_phdr[i];
      if (part.p_type == PT_LOAD) size = std::max<u64>(size, part.p_vaddr + part.p_memsz);
    }
    static_cast<std::vector<LoadedModule>*>(list)->push_back(
        {info->dlpi_name, info->dlpi_addr, size});
    return 0;
  };
  dl_iterate_phdr(add, &modules);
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
