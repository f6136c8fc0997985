/* flight_server HOST PORT
 * Registers as FLIGHTS at that gateway, and serves two functions until the gateway ends, or an
 * administrator the registration (ZopCancelRegisterServerU). */
#include <string.h>
#include <unistd.h>

#include "flights.h"

static struct Flight flights[] = {{u"ZP0400", u"FRA", u"JFK", 12},
                                  {u"ZP0710", u"FRA", u"HND", 1},
                                  {u"ZP0401", u"JFK", u"FRA", 30}};
enum { FLIGHT_COUNT = sizeof flights / sizeof *flights };

static ZOP_RC list_flights(ZOP_HANDLE connection) {
  VEM_UC from[3] = {0};
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"FROM", ZOPTYPE_CHAR, from), ZOP_PARAM_END};
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"FLIGHTS", flight_type(), sizeof(struct Flight), NULL),
                        ZOP_TABLE_END};
  const ZOP_RC rc = ZopGetDataU(connection, importing, tables);
  if (rc != ZOP_OK) return rc;
  if (tables[0].ithandle == NULL) return ZopRaiseU(connection, u"NO_TABLE");
  ItFreeU(tables[0].ithandle); /* a client that uses its table again sends the old lines */

  for (const struct Flight* flight = flights; flight < flights + FLIGHT_COUNT; ++flight) {
    if (memcmp(flight->from, from, sizeof from) == 0) {
      memcpy(ItAppLineU(tables[0].ithandle), flight, sizeof *flight);
    }
  }
  return ZopSendDataU(connection, NULL, tables);
}

static ZOP_RC book_seat(ZOP_HANDLE connection) {
  static int32_t booking = 1000;
  VEM_UC number[6] = {0};
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"NUMBER", ZOPTYPE_CHAR, number), ZOP_PARAM_END};
  const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"BOOKING", ZOPTYPE_INT, booking), ZOP_PARAM_END};
  const ZOP_RC rc = ZopGetDataU(connection, importing, NULL);
  if (rc != ZOP_OK) return rc;

  for (struct Flight* flight = flights; flight < flights + FLIGHT_COUNT; ++flight) {
    if (memcmp(flight->number, number, sizeof number) != 0) continue;
    if (flight->free_seats == 0) return ZopRaiseU(connection, u"SOLD_OUT");
    --flight->free_seats;
    ++booking;
    return ZopSendDataU(connection, exporting, NULL);
  }
  return ZopRaiseU(connection, u"NO_SUCH_FLIGHT");
}

int main(int argc, char** argv) {
  if (argc != 3) return fputs("usage: flight_server HOST PORT\n", stderr), 2;
  char text[200];
  VEM_UC arguments[sizeof text];
  snprintf(text, sizeof text, "-a FLIGHTS -g %s -x %s", argv[1], argv[2]);
  widen(arguments, text);

  ZopInstallFunctionU(u"LIST_FLIGHTS", list_flights, u"The FLIGHTS that leave FROM an airport.");
  ZopInstallFunctionU(u"BOOK_SEAT", book_seat, u"A BOOKING on the flight of that NUMBER.");

  /* A caller that fails ends the registration with its call, so register anew. */
  ZOP_ERROR_INFO_EX error = {0};
  while (error.group != ZOP_ERROR_CANCELLED) {
    const ZOP_HANDLE connection = ZopAcceptExtU(arguments);
    if (connection == 0) { /* the gateway may still be starting */
      ZopLastErrorExU(&error);
      tell(&error);
      sleep(5);
      continue;
    }
    puts("The server has registered as FLIGHTS and waits for calls.");
    fflush(stdout);
    while (ZopDispatchU(connection) == ZOP_OK) continue;
    ZopLastErrorExU(&error);
    ZopCloseU(connection);
  }
  return 0;
}
