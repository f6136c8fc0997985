/* services.h
 * Small services: languages, unique ids, a connection's statistics, the developer trace.
 */
#ifndef ZOP_SERVICES_H
#define ZOP_SERVICES_H

#include <stdio.h>

#include "zop/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* From a language's two ISO letters to the one character by which systems know it, and back; all
 * with terminators. Any two letters have a key, whether they are a language's or not. A single
 * letter is taken for the key, and an unknown key stays as it is.
 * Answers     ZOP_OK, ZOP_FAILURE for an empty ISO code, or ZOP_INVALID_PARAMETER. */
ZOP_API ZOP_RC ZopIsoLangToVemU(const VEM_UC* iso, VEM_UC key[2]);
ZOP_API ZOP_RC ZopVemLangToIsoU(const VEM_UC* key, VEM_UC iso[3]);

/* Makes a unique id.
 * Answers     ZOP_OK, or ZOP_INVALID_PARAMETER for NULL. */
ZOP_API ZOP_RC ZopCreateUuidU(uint8_t uuid[16]);

/* Times are in milliseconds. A value is that of the last call, a sum that since the open. */
typedef struct {
  uint32_t flag; /* 1: the statistics are switched off */
  uint8_t reserved1[12];
  double recv_bytes_sum, recv_bytes;
  uint8_t reserved2[8];
  double sent_bytes, sent_bytes_sum;
  double rexe_time; /* the partner's work */
  double exe_time;  /* this side's */
  double call_time, call_time_sum;
  double send_time, send_time_sum;
  double recv_time, recv_time_sum;
  double calls;
  VEM_UC own_ip[16];
  VEM_UC partner_ip[16];
  VEM_UC own_dest[33];
  VEM_UC partner_dest[33];
  VEM_UC program[41];
  VEM_UC reserved3[1];
  VEM_UC function[31]; /* a name of 31 characters or more has no terminator */
  VEM_UC user[13];
  VEM_UC caller[13]; /* only on a server */
  VEM_UC client[4];
  VEM_UC start[48];
  VEM_UC tid[25];
  uint8_t conversation_id[8];
} ZOP_STATISTIC;
static_assert(sizeof(ZOP_STATISTIC) == 688, "records must not be packed");

/* Tells the traffic and the times of a connection.
 * Answers     ZOP_OK, ZOP_INVALID_HANDLE or ZOP_INVALID_PARAMETER. */
ZOP_API ZOP_RC ZopStatisticU(ZOP_HANDLE connection, ZOP_STATISTIC* statistic);

/* Starts the statistics library, stalib.dll, for this program. That library is no part of this one.
 * Where the system's loader finds it, it gets records of every message on a connection that has a
 * client id (client.h), unless $ZOP_NO_STA is set.
 * Takes       a name, two switches and a folder for traces or NULL, which are handed on.
 * Answers     ZOP_OK, ZOP_FAILURE when it is missing or refuses, or ZOP_INVALID_PARAMETER. */
ZOP_API ZOP_RC ZopStaInitU(const VEM_UC* application, uint32_t statistics_on, uint32_t user_flag,
                           uint32_t unused, const VEM_UC* trace_path);

/* Answers the current call as the library's own ZOP_SYSTEM_INFO does, for a program that serves
 * that function itself.
 * Answers and connection: as ZopSendDataU. */
ZOP_API ZOP_RC ZopSendSystemInfoU(ZOP_HANDLE connection);

/* Sends the calling thread's developer trace, which the network and the gateway's layer write, into
 * a stream, in place of an earlier one. The other threads' goes on to where it went: to standard
 * error, unless CPIC_TRACE has opened a file.
 * Takes       a stream that stays open until the thread's last call, or NULL to give it back.
 * Answers     1, or 0 when no stream has been taken. */
ZOP_API int32_t ZopSetKernoTraceFileU(FILE* stream);

/* Sets the level of that trace for the process: 0 nothing, 1 errors, 2 and 3 more and more. */
ZOP_API void ZopSetKernoTraceLevelU(int32_t level);

/* Whether the statistics of table objects (com.h) name those that were never released. The library
 * does not write these statistics by itself, so programs see no effect.
 * Answers     the new setting, 0 or 1. */
ZOP_API uint32_t ZopSetLeakTraceU(uint32_t on);

#ifdef __cplusplus
}
#endif

#endif
