/* The examples of the headers, which installed_copy.sh cuts out of their comments, and the little
 * that they leave to the program. With an argument it serves the others. */
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <zop/zop.h>

static int tell(const VEM_UC* message) {
  while (*message != 0) putchar(*message < 128 ? *message++ : '?');
  return putchar('\n');
}

static int tell_last_error(void) {
  ZOP_ERROR_INFO_EX error;
  ZopLastErrorExU(&error);
  return tell(error.message);
}

/* ---- Calls ---- */

static ZOP_RC add(ZOP_HANDLE connection) {
#include "server.h.2"
}

static ZOP_RC book(ZOP_HANDLE connection) {
  ZOP_CALL_INFO call;
  if (ZopGetCallInfoU(connection, &call) != ZOP_OK || call.kind[0] != 'T') return ZOP_FAILURE;
  return ZopSendDataU(connection, NULL, NULL);
}

static int serve(void) {
  ZopInstallFunctionU(u"Z_BOOK", book, NULL);
#include "server.h.1"
  return 0;
}

static volatile sig_atomic_t stopped;

__attribute__((unused)) static void serve_until_stopped(ZOP_HANDLE connection) {
#include "server.h.3"
}

static void do_other_work(void) {}
__attribute__((unused)) static ZOP_RC serve_beside_other_work(ZOP_HANDLE connection) {
#include "server.h.4"
  return rc;
}

static int call(void) {
#include "client.h.1"
  return rc == ZOP_OK && sum == 5;
}

/* The script does that, with the whole program. */
static ZOP_HANDLE open_again(ZOP_HANDLE connection) {
  tell_last_error();
  ZopCloseU(connection);
  exit(1);
}

static int book_once(void) {
  ZOP_HANDLE connection = ZopOpenExU(u"TYPE=E DEST=ADDER", NULL); /* of the ini file */
  const ZOP_PARAMETER importing[] = {ZOP_PARAM_END};
  ZOP_TABLE tables[] = {ZOP_TABLE_END};
#include "transactions.h.1"
  ZopCloseU(connection);
  return 1;
}

/* ---- Values ---- */

struct Flight {
  int32_t seats;
};

static int describe_parameters(void) {
  const ZOP_TYPEHANDLE flight_type = ZOPTYPE_BYTE;
  const ITAB_H table = NULL;
#include "parameters.h.1"
  return values[1].leng == sizeof note && tables[0].leng == 4;
}

static int describe_documents(void) {
#include "parameters.h.2"
  return sent[0].leng == 17 && received[0].leng == 0 && order == NULL;
}

static int fill_a_table(void) {
#include "tables.h.1"
  return 1;
}

static int use_a_stream(void) {
  char buffer[10];
  uint32_t position, bytes_read;
#include "stream_files.h.1"
  return bytes_read == 5 && memcmp(buffer, "hello", 5) == 0;
}

/* ---- Objects ---- */

static int32_t describe_result(void* results, uint32_t direction, const VEM_UC* name, int32_t index,
                               int32_t naming, RemObjValue* value, void** address) {
  (void)results, (void)direction, (void)name, (void)index, (void)naming, (void)value, (void)address;
  return 1;
}

/* Its partner would need a driver (objects_through_gateway_test.cpp). */
__attribute__((unused)) static void call_a_method(ZOP_HANDLE connection) {
  VEM_UC message[REMOBJ_MESSAGE_UNITS];
  int32_t step = 1, results;
#include "remote_objects.h.1"
}

static int use_components(void) {
#ifdef __cplusplus
#include "com.h.1"
#endif
  return 1;
}

int main(int argc, char** argv) {
  (void)argv;
  if (argc > 1) return serve();
  const struct {
    const char* name;
    int succeeds;
  } examples[] = {{"client.h", call()},
                  {"transactions.h", book_once()},
                  {"parameters.h", describe_parameters() && describe_documents()},
                  {"tables.h", fill_a_table()},
                  {"stream_files.h", use_a_stream()},
                  {"com.h", use_components()}};
  int failures = 0;
  for (size_t i = 0; i < sizeof examples / sizeof *examples; ++i) {
    if (examples[i].succeeds) continue;
    printf("The example of %s fails.\n", examples[i].name);
    ++failures;
  }
  return failures;
}
