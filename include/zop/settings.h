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
  /* The memory of tables and buffers, not of strings, from now on: (NULL, bytes) allocates, (block,
   * bytes) resizes, (block, 0) frees. It is called until the library is unloaded. */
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
 * Takes       "zop_repl_char" with a decimal number: the character that stands for one that a code
 *             page lacks, at first '#' or $ZOP_REPL_CHAR (hexadecimal). A partner of one byte a
 *             character gets '#' nevertheless, unless its connect string has ICCE=1 CFIT=2b. */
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

/* ---- The environment ------------------------------------------------------------------------ */

/* These variables of the process set more; most are read when the library is loaded. Each value
 * stands before what it does, "set" before what any value does, and the default last, in brackets.
 * It also holds where a variable is empty, or has no number in place of one. A program with more
 * rights than whoever starts it heeds none that names a library, a program or a folder to write to;
 * one that runs as another user or group (set-user-id) heeds only QAP_MODE. dev_zop.trc names what
 * they ignore.
 *
 * Traces and logs (while 64 MB of traces lie in their folder, partners can ask for no more). The
 * traces are for the user and, as the umask allows, his group; those that only a partner has asked
 * for are for the user alone. But dev_zop.trc and tzop*.log can be read by everybody, unless the
 * umask forbids it. dev_zop.trc may be a link to /dev/stderr.
 *   ZOP_TRACE_DIR               the folder for these files and dev_zop.trc (the working one)
 *   ZOP_TRACE                   1: all connections in zop*.trc; 2: and the making of tables (0)
 *   ZOP_TRACE_DUMP              1: with the values of parameters and tables (0)
 *   ZOP_TRACE_NO_HEX_DUMP       how many bytes of a message to show, from 16 on (all)
 *   ZOP_MAX_TRACE               bytes after which a file becomes *.log; -1: never (8388608)
 *   ZOP_TRACE_STATISTIC         2: the times of all calls in zopstx*.trc; 3: in zop*.trc too (0)
 *   ZOP_NO_STA                  set: no records for the statistics library (services.h)
 *   TZOP_LOG                    1: the steps of transactions in tzop*.log, a file a day (0)
 *   TZOP_LOG_DAYS               how many of these files to keep (7)
 *   ZOP_CHECK_TID_LOG           1: which transactions were new to a system, in tzop_tid.log (0)
 *   CPIC_TRACE                  1 to 3: the talk with gateways in CPICTRC*, and as ZOP_TRACE=1 (0).
 *                               The file has no limit; 2 and 3 also write to standard error
 *   CPIC_TRACE_DIR              the folder for CPICTRC* (the working one)
 *   CPIC_TRACE_APPCHDR          1: with the headers of its messages (0)
 *   CPIC_TRACE_RAW              1: with all their bytes (0)
 *
 * Where connections go
 *   ZOP_INI                     the file with the sections for DEST=, or its folder (vemzop.ini)
 *   ZOP_LOGON_INI_PATH          the folder of vemmsg.ini, vemroute.ini, vemlogon.ini (/etc/zop)
 *   VEMLOGON_INI_FILE           the file with the entries for VEMLOGON_ID= (client.h)
 *   SIDE_INFO                   the file with the gateways of named destinations (sideinfo)
 *   FZOP_FALLBACK_HOST          with the next one: fast local connections lead to this host,
 *   FZOP_FALLBACK_SYSNR         from clients (TYPE=F) to this system, from servers to its gateway
 *   ZOP_LOAD_BALANCING_4X       set: opens to a logon group take its favourite server
 *   ZOP_QAP_GWSERV_OLD          set: protected opens to system NN take the gateway vemgwNNs
 *
 * Limits
 *   ZOP_CONNECT_TIMEOUT         seconds that an open waits for each answer to its logon (60, also
 *                               in place of 0 or less)
 *   CPIC_CONNECT_TIMEOUT        milliseconds for its gateway, and for a protected handshake (60000)
 *   CPIC_MAX_CONV               connections through gateways that a process has room for, up to
 *                               16000 (100)
 *   ZOP_MAX_REG_IDLE            seconds without a caller until a server checks its gateway (300);
 *                               0: never
 *
 * Protected connections (security.h), where the program and its arguments leave it open
 *   QAP_LIB                     the GSS-API library
 *   qap_gssapi_lib              the same for servers, while QAP_LIB is not set
 *   QAP_QOP                     the protection to use, 1 to 3; a server takes no less (3, but a
 *                               server then also takes 2)
 *   QAP_MODE                    1: a started server refuses clients in the clear (0); a registered
 *                               one needs -L
 *   QAP_MYNAME                  the own name, also of clients in the process that give none
 *   QAP_ROLE                    INITIATOR: a started server begins the handshake. Clients of this
 *                               library do so too, and all their calls fail
 *   QAP_PARTNERNAME             whom it then asks for
 *   QAP_REF_WATERMARK           seconds from a context's renewal to its end, 600 to 21600 (600)
 *   QAP_CTX_LIFETIME            seconds to ask for a context; 0: as the mechanism likes (no end)
 *   qap_data_protection_min     the least that a client takes, 1 to 3 (2)
 *   qap_data_protection_max     the most (3)
 *   qap_data_protection_use     what it uses (3)
 *
 * Texts
 *   ZOP_REPL_CHAR               replaces what a code page lacks, hexadecimal (23, which is #); not
 *                               for partners of one byte a character
 *   ZOP_IGNORE_CONV_ERROR       0: what a code page lacks makes the call fail; not with ICCE=1 (1)
 *   PATH_TO_CODEPAGE            the folder of the channels' code pages (com.h), with its slash
 *   NLS_F1_FILTER_OFF           1: slightly modified code pages count as their originals (0)
 *   zcsa_installed_languages    the keys of the languages to set up (all)
 *
 * The front end (front_end.h)
 *   DIRODI                      the program (dirodi)
 *   VEM_CODEPAGE                its code page (that of the connection)
 *   ZOP_GUI_ADD_OPTIONS         more arguments for it
 *   ZOP_GUI_ROUTE               its route to the system, when a server starts it
 *   ZOP_REMOTE_GUI              where one runs already: PROGID=... GWHOST=... GWSERV=...
 *   ZOP_DEBUG                   set: opens ask the system for its debugger
 *   ZOP_DEBUG_EXT               set: for its extended debugger
 *
 * Slow lines, and partners that lack something
 *   ZOP_WAN_THRESHOLD           bytes from which tables are compressed on slow lines (251)
 *   ZOP_NO_COMPRESS             1: compress nothing (0)
 *   ZOP_NO_DELTA                1: send tables whole, and not their changes (0)
 *   ZOP_NO_ADD_FIELD            1: send the padding behind a structure's last field (0)
 *   ZOP_NO_UUID_CHECK           1: a partner may change its connection's id; 2: send none (0)
 *   ZOP_NO_AZOPMODE             1: do not mark transactions as such (0)
 *   ZOP_NO_TZOP_CLEANUP         1: do not ask systems to forget a transaction that is done (0)
 *   ZOP_EXTERNAL_LOGON          the user and password for programs (QALPOM)
 *   ZOP_Y4SECU                  0: none for systems of the oldest kind; 1: also if the connection
 *                               is protected, and readable on the way (1; protected: 0)
 *   USERNAME                    the user that gateways show (the host's name)
 *   VEM_SEQ_GUID                YES: new ids sort by their time (NO)
 *   CPIC_BUFFERING              0: do not gather the pieces of a message (1)
 *   CPIC_COMPATIBILITY          1: if a gateway is silent, clients connect in the old way (0)
 *   CPIC_WITH_LU_ADDR           1: tell gateways the address of a partner's host, too (0)
 *
 * To find faults
 *   ZOP_SAFE_MODE               1: each call first looks for damaged memory (errors.h) (0)
 *   ZOP_OWNER_CHECK             set: only the thread that has opened a connection may use it
 *   ZOP_EXCEPTION_ZENUK         1: an exception that nobody takes ends the process (0)
 *   zop_check_io_error_state    0: a connection may go on after an error (1)
 *   virtualgly                  set: runtime errors of channels do not call the error hook,
 *   GLY_ALLOW_THROW2GUIZOP      unless this is set as well
 *   ZOP_TRACE_INIT              set: the library's start and end in dev_zop.trc
 *   ZOP_TRACE_TIME              1: the steps of opens and accepts there (0)
 *   ZOP_TRACE_ITAB              1: the making of tables in zop*.trc (0)
 *   ZOP_DELTA_TRACE_LEVEL       1 to 3: how changes of tables travel (0)
 *   CS_DEBUG                    compression, the sum of 1: steps, 2: a check, 4: all bytes (0)
 *   ad_TRACE                    1: more about the administration of message servers (0)
 *   RSCP_ON_ERROR               1: failed conversions on standard error (0)
 *   RSCPTRACE                   1 or 2: what converts texts, there (0)
 *   PFSTATCLOCK                 gettimeofday: measure gateways by the time of day (vem_clock)
 *   nt_unload_modules           yes: read symbols anew for each call stack (no)
 *
 * The libraries that this one loads
 *   NO_VEM_ICU_PATH             set: ICU only from where the system looks for libraries
 *   NLSUI_7BIT_FALLBACK         set: without ICU, go on with the C library's kinds of characters
 *   IGNORE_VERSION_OF_LIBVEMU16 set: go on with a formatter of another version
 *   NLSUI_INIT_TRACE_LEVEL      none, low, medium, high: what is told of the search (low)
 *   NLSUI_TRACE_LEVEL           the same for wrong texts and formats later on (medium)
 *   LD_LIBRARY_PATH             the system's; only told
 *   PATH                        the system's, also for programs to start
 *
 * Without effect, since no program's call leads to what reads them yet
 *   PFCLOCK                     the same as PFSTATCLOCK for other measurements
 *   VEM_DEBUG_IGNORE            YES: no call stack for an exception
 *   VEM_DEBUG_UNLOAD_MODULES    NO: keep symbols after its call stack
 *   _NT_SYMBOL_PATH             where symbols are
 *   ERR_MSG_FILE                the file with the texts of numbered errors (errmsg)
 *   PPID                        the parent process
 *   XDG_RUNTIME_DIR             where processes of one user ask each other
 *   DBMS_TYPE                   the kind of database
 *   VEMSYSTEM                   the system's number (00)
 *   CPIC_USE_UDS                0: no local-domain sockets (1)
 *   zcsa_system_language        the language of the system
 *   zcsa_second_language        the one to fall back on
 *   rscp_rscploc_oldcache       1: no language is set up twice in a row (0)
 *   oxil_locale_ctype           the locale (C)
 *   oxil_set_textenv_skip_all   1: the locale does not follow the language (0)
 *   oxil_set_textenv_ignore_errors 0: a locale that is refused is a failure (1)
 *   install_codepage_MNLS_CONVERSION 1: convert for hosts with other code pages (0)
 *   install_codepage_FRONT_CONVERSION 1: the same for front ends (0) */

#ifdef __cplusplus
}
#endif

#endif
