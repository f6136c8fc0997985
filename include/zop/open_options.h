/* open_options.h
 * A connection described by records: the older way beside a connect string.
 */
#ifndef ZOP_OPEN_OPTIONS_H
#define ZOP_OPEN_OPTIONS_H

#include "zop/types.h"

/* How the partner is found, and the record that says more. */
enum {
  ZOP_MODE_Y5ONLY = 0,    /* an application server: ZOP_CONNOPT_Y5ONLY */
  ZOP_MODE_CPIC = 1,      /* a destination that a gateway knows: ZOP_CONNOPT_CPIC */
  ZOP_MODE_VERSION_3 = 3, /* an application server or a logon group: ZOP_CONNOPT_VERSION_3 */
  ZOP_MODE_PARAMETER = 4, /* a destination of the ini file: no record */
  ZOP_MODE_CPIC_EXT = 5   /* a program behind a gateway: ZOP_CONNOPT_CPIC_EXT */
};

typedef struct {
  const VEM_UC* destination; /* with ZOP_MODE_PARAMETER; otherwise only a name for traces */
  int32_t mode;              /* a ZOP_MODE_ */
  void* connopt;             /* the mode's record, or 0 */
  const VEM_UC* client;      /* 3 characters */
  const VEM_UC* user;        /* up to 12 */
  const VEM_UC* password;    /* up to 8 */
  const VEM_UC* language;    /* the key of 1 character */
  int32_t trace;             /* 0 or 1 */
} ZOP_OPTIONS;

/* Protection of the connection. */
typedef struct {
  int32_t qap_mode; /* 1: protected */
  int32_t qap_qop;  /* quality of protection; 0 keeps the default */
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

#endif
