#include "languages/database_tables.h"

namespace {

constexpr const VEM_UC* kModule = u"rscploca";
constexpr const VEM_UC* kNoMigrationControl = u"no DB => no UMGCCTL";

}  // namespace

u32 look_up_tcp09(VEM_UC, const VEM_UC*, u32 tolerated) {
  return report_fault(kModule, tolerated,
                      {RSCPENOOBJ, 1, u"F12", u"No database, no TCP09", u"TCP09"});
}

u32 migration_control_available() {
  return report_fault(kModule, kTolerateAll,
                      {RSCPEODATA, 2, u"???", kNoMigrationControl, u"UMGCCTL"});
}

u32 read_migration_control(u8* is_missing) {
  *is_missing = 1;
  return report_fault(kModule, kTolerateAll,
                      {RSCPENOOBJ, 3, u"???", kNoMigrationControl, u"TCP0C.DAT"});
}

void report_migration_control(TextWriter writer) {
  write_line(writer, u"As there is no database connect included in this module,");
  write_line(writer, u"  the cache for UMGCCTL is empty.");
}
