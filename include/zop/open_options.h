/* open_options.h
 * A connection described by records: the older way beside a connect string.
 */
#ifndef ZOP_OPEN_OPTIONS_H
#define ZOP_OPEN_OPTIONS_H

#include "zop/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* How the partner is found, and the record that says more. */
enum {
  ZOP_MODE_Y5ONLY = 0,    /* an application server: ZOP_CONNOPT_Y5ONLY */
  ZOP_MODE_CPIC = 1,      /* a destination that a gateway knows: ZOP_CONNOPT_CPIC */
  ZOP_MODE_VERSION_3 = 3, /* an application server, with the gateway of its host, or a logon group:
                             ZOP_CONNOPT_VERSION_3 */
  ZOP_MODE_PARAMETER = 4, /* a destination of the ini file: no record */
  ZOP_MODE_CPIC_EXT = 5   /* a program behind a gateway: ZOP_CONNOPT_CPIC_EXT */
};

/* Beside 0 and 1: the partner runs the called function in its debugger, or the extended one. */
enum {
  ZOP_TRACE_DEBUG = 'D',
  ZOP_TRACE_DEBUG_TRACED = 'E',
  ZOP_TRACE_DEBUG_EXT = 'F',
  ZOP_TRACE_DEBUG_EXT_TRACED = 'G'
};

typedef struct {
  const VEM_UC* destination; /* with ZOP_MODE_PARAMETER or ZOP_MODE_CPIC; else a name for traces */
  int32_t mode;              /* a ZOP_MODE_ */
  void* connopt;             /* the mode's record, or 0 */
  const VEM_UC* client;      /* 3 characters */
  const VEM_UC* user;        /* up to 12 */
  const VEM_UC* password;    /* up to 8 */
  const VEM_UC* language;    /* the key of 1 character */
  int32_t trace;             /* 0, 1 or a ZOP_TRACE_ */
} ZOP_OPTIONS;

/* Protection of the connection, as by the keywords of the same names (security.h). */
typedef struct {
  int32_t qap_mode; /* 1: protected; any other number: in the clear */
  int32_t qap_qop;  /* quality of protection, a single digit; 0 keeps the default */
  const VEM_UC* qap_myname;
  const VEM_UC* qap_partnername;
  const VEM_UC* qap_lib;
  VEM_UC xml[3]; /* options for XML documents: two hexadecimal digits, or empty */
} ZOP_EXT_DATA;

typedef struct {
  const VEM_UC* hostname;
  int32_t sysnr;
  const VEM_UC* gateway_host;    /* 0: the same host */
  const VEM_UC* gateway_service; /* 0: that of the system number */
} ZOP_CONNOPT_Y5ONLY;

typedef struct {
  const VEM_UC* gateway_host;
  const VEM_UC* gateway_service;
} ZOP_CONNOPT_CPIC;

typedef struct {
  const VEM_UC* hostname;
  int32_t sysnr;
  int32_t use_load_balancing; /* not 0: the next three fields name the partner */
  const VEM_UC* lb_host;      /* of the message server */
  const VEM_UC* lb_system_name;
  const VEM_UC* lb_group; /* 0: PUBLIC */
  int32_t use_dirodi;     /* 1: with a front end; 2: which is hidden between calls */
  ZOP_EXT_DATA* ext_data; /* or 0 */
} ZOP_CONNOPT_VERSION_3;

typedef struct {
  int32_t register_mode; /* not 0: tp_name is registered; 0: the gateway starts it on tp_host */
  const VEM_UC* gateway_host;
  const VEM_UC* gateway_service;
  const VEM_UC* tp_host;
  const VEM_UC* tp_name;
  ZOP_EXT_DATA* ext_data; /* or 0 */
} ZOP_CONNOPT_CPIC_EXT;

/* Opens a connection. The logon leaves with the first call, so that is where it may be refused.
 * Takes       the options. A name of hosts, services, programs, systems or groups must fit, and a
 *             system's number lies between 0 and 99. Other texts are cut to their fields.
 * Answers     the connection, or 0 with the reason as the last error (errors.h).
 * Frees       the caller, with ZopCloseU. */
ZOP_API ZOP_USE_RESULT ZOP_HANDLE ZopOpenU(const ZOP_OPTIONS* options);

/* As ZopOpenU.
 * Takes       the fields one by one. A host, service, system or group that is NULL, empty or one
 *             blank is not given. The first form serves all modes but ZOP_MODE_CPIC_EXT. The second
 *             takes all but ZOP_MODE_CPIC and ZOP_MODE_PARAMETER as ZOP_MODE_VERSION_3, and the
 *             traces 2 and 3 as ZOP_TRACE_DEBUG and ZOP_TRACE_DEBUG_TRACED. With ZOP_MODE_VERSION_3
 *             neither heeds the gateway: the record has no place for one, and the application
 *             server's own is taken. */
ZOP_API ZOP_USE_RESULT ZOP_HANDLE ZopOpenExtU(const VEM_UC* destination, int32_t mode,
                                              const VEM_UC* hostname, int32_t sysnr,
                                              const VEM_UC* gateway_host,
                                              const VEM_UC* gateway_service, const VEM_UC* client,
                                              const VEM_UC* user, const VEM_UC* password,
                                              const VEM_UC* language, int32_t trace);
ZOP_API ZOP_USE_RESULT ZOP_HANDLE
ZopOpenExtV3U(const VEM_UC* destination, int32_t mode, const VEM_UC* hostname, int32_t sysnr,
              const VEM_UC* gateway_host, const VEM_UC* gateway_service, const VEM_UC* client,
              const VEM_UC* user, const VEM_UC* password, const VEM_UC* language, int32_t trace,
              int32_t use_load_balancing, const VEM_UC* lb_host, const VEM_UC* lb_system_name,
              const VEM_UC* lb_group, int32_t use_dirodi);

/* As ZopOpenU, to the server that a message server chooses from a logon group (client.h).
 * Takes       a blank group for PUBLIC, and places for the server's host and number, or NULL. */
enum { ZOP_HOST_UNITS = 101 };
ZOP_API ZOP_USE_RESULT ZOP_HANDLE ZopConnectU(const VEM_UC* system_name,
                                              const VEM_UC* message_server, const VEM_UC* group,
                                              const VEM_UC* client, const VEM_UC* user,
                                              const VEM_UC* password, const VEM_UC* language,
                                              int32_t trace, VEM_UC host[ZOP_HOST_UNITS],
                                              int32_t* sysnr);

/* ---- Options from a command line ------------------------------------------------------------ */

/* Fills the options for ZopOpenU. Nothing is copied, and fields that no option names keep their
 * content: zero the records first, and keep them and the arguments until the open.
 *
 *     -d destination  -c client  -u user  -p password  -l language  -t (trace)  -debug  -gui
 *     -3 (the default) -h host -s number [-g gateway -x service]    an application server
 *     -2 -g gateway -x service                                      a gateway's destination
 *     -balanced -h message-server -s system -g group                a logon group
 *
 * With -gui the gateway is that of the application server: its record has no place for another.
 *
 * Takes       arguments that end with NULL; only those that are none of the above stay there. The
 *             second form uses a record of the thread's, which is good until its next call.
 * Answers     ZOP_OK, ZOP_INVALID_PARAMETER for NULL, or ZOP_MEMORY_INSUFFICIENT. */
ZOP_API ZOP_RC ZopConnArgv3U(VEM_UC** argv, ZOP_OPTIONS* options, ZOP_CONNOPT_CPIC* cpic,
                             ZOP_CONNOPT_Y5ONLY* y5only, ZOP_CONNOPT_VERSION_3* version3);
ZOP_API ZOP_RC ZopConnArgvU(VEM_UC** argv, ZOP_OPTIONS* options, ZOP_CONNOPT_CPIC* cpic,
                            ZOP_CONNOPT_Y5ONLY* y5only);

/* Carries out and removes two options. "-i file" puts the words of the file's first line behind
 * the program's name; a file whose further lines ask for protection (-L, -S, -Q, QAP_MODE=) counts
 * as unreadable, and the last error says so. "-o file" writes all arguments there, a password among
 * them too.
 * Takes       the number of arguments, and the arguments with NULL behind them.
 * Answers     ZOP_OK, or ZOP_FAILURE when a file cannot be read or written.
 * Frees       nobody: after -i, *argv is a new vector that lasts as long as the process. */
ZOP_API ZOP_RC ZopFileArgvU(int32_t* argc, VEM_UC*** argv);

#ifdef __cplusplus
}
#endif

#endif
