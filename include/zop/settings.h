/* settings.h
 * The start of the library, and switches of the whole process. Set them before connections exist.
 */
#ifndef ZOP_SETTINGS_H
#define ZOP_SETTINGS_H

#include "zop/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- What most programs need ---------------------------------------------------------------- */

/* Starts the library, once. Whatever opens, accepts or installs does so itself; until then
 * functions that take a connection answer ZOP_NOT_INITIALIZED. Tables need no start. */
ZOP_API void ZopInitU(void);

/* Switches the trace, which each thread writes into a file zop*.trc in $ZOP_TRACE_DIR.
 * Takes       a connection with ZOP_TRACE_OFF or ZOP_TRACE_ON; or 0, for the whole process, with
 *             any of the four levels. */
enum {
  ZOP_TRACE_OFF,
  ZOP_TRACE_ON,
  ZOP_TRACE_WITHOUT_BYTES, /* the calls, but not the bytes that travel */
  ZOP_TRACE_WITH_VALUES    /* also the values of parameters and tables */
};
ZOP_API void ZopSetTraceU(ZOP_HANDLE connection, int32_t level);

typedef struct {
  /* Is told of a runtime error (zop.h). When it returns, the process ends. */
  void (*error_hook)(const VEM_UC* error_key);
  /* The memory of tables, strings and buffers from now on: (NULL, bytes) allocates, (block, bytes)
   * resizes, (block, 0) frees. It is called until the library is unloaded. */
  void* (*allocate)(void* block, uint32_t bytes);
} ZOP_ENV;

/* Starts the library and gives it functions of the program.
 * Takes       the record, which is copied. NULL, for the record or in it, changes nothing. */
ZOP_API void ZopEnvironmentU(const ZOP_ENV* environment);

/* ---- Characters ----------------------------------------------------------------------------- */

/* Sets the code page of partners with one byte a character that name none; "1100" at the start. A
 * text of fewer than four digits replaces only the first ones.
 * Answers     ZOP_OK, or ZOP_INVALID_PARAMETER for a text that is missing, empty or longer. */
ZOP_API ZOP_RC ZopSetSystemCodePageU(const VEM_UC* code_page);

/* Sets a switch by its name. Anything unknown is ignored in silence.
 * Takes       "zop_repl_char" with a decimal number: the character that later connections put in
 *             place of one that a code page lacks. It is '#', or $ZOP_REPL_CHAR (hexadecimal). */
ZOP_API void ZopSetParameterU(const VEM_UC* name, const VEM_UC* value);

/* ---- Rare requests -------------------------------------------------------------------------- */

enum {
  ZOP_IOCTL_FRONT_END_1 = 1,      /* in: a uint32_t that a channel's connection (com.h) keeps */
  ZOP_IOCTL_FRONT_END_2 = 2,      /* out: that uint32_t, at first 0xFFFFFFFF */
  ZOP_IOCTL_IS_TRACED = 3,        /* out: one byte, 'X' or a blank */
  ZOP_IOCTL_OUTER_HANDLE = 4,     /* out: the ZOP_HANDLE that brought the unit being served */
  ZOP_IOCTL_DELTA_COMPACTION = 5, /* in: uint32_t */
  ZOP_IOCTL_OBJECT_TRACE = 6,     /* in: uint32_t; only stored */
  ZOP_IOCTL_MEMORY_IN_USE = 7,    /* out: uint32_t[4]: blocks, their peak, bytes, their peak */
  /* in: a void (*)(int32_t) as the pointer itself, with a length of 8. It is called with 1 and 0 in
   * place of the library's lock around its handles of compression. */
  ZOP_IOCTL_COMPRESSOR_LOCK = 9
};

/* Carries out one of these requests. Only the first four look at the connection.
 * Takes       a ZOP_IOCTL_ with its input and output; the output is zeroed first.
 * Answers     ZOP_OK; ZOP_FAILURE when a length does not fit or there is no outer handle;
 *             ZOP_CALL_NOT_SUPPORTED. */
ZOP_API ZOP_RC ZopIoCtlU(ZOP_HANDLE connection, uint32_t code, int32_t input_bytes, void* input,
                         int32_t output_bytes, void* output);

#ifdef __cplusplus
}
#endif

#endif
