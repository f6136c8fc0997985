/* flight_client HOST PORT
 * Asks the program FLIGHTS behind that gateway for its flights, and books seats. */
#include <stdlib.h>

#include "flights.h"

static VEM_UC destination[200];

/* Answers the key of the function's exception, or NULL. Any other failure ends the program. A
 * registered server goes on to its next caller after each call, so each has its own connection. */
static const VEM_UC* call(const VEM_UC* function, const ZOP_PARAMETER* importing,
                          const ZOP_PARAMETER* exporting, ZOP_TABLE* tables) {
  ZOP_ERROR_INFO_EX error;
  const ZOP_HANDLE connection = ZopOpenExU(destination, &error);
  if (connection == 0) exit(tell(&error));

  VEM_UC* exception = NULL;
  const ZOP_RC rc = ZopCallReceiveU(connection, function, importing, exporting, tables, &exception);
  if (rc != ZOP_OK && rc != ZOP_EXCEPTION) {
    ZopLastErrorExU(&error);
    exit(tell(&error));
  }
  ZopCloseU(connection);
  return rc == ZOP_EXCEPTION ? exception : NULL;
}

static void show_flights(void) {
  VEM_UC from[3] = u"FRA";
  const ITAB_H flights = ItCreateU(u"FLIGHTS", sizeof(struct Flight), 0, 0);
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"FROM", ZOPTYPE_CHAR, from), ZOP_PARAM_END};
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"FLIGHTS", flight_type(), sizeof(struct Flight), flights),
                        ZOP_TABLE_END};
  puts("The client asks for the flights from FRA:");
  call(u"LIST_FLIGHTS", importing, NULL, tables);

  for (uint32_t line = 1; line <= ItFillU(flights); ++line) {
    const struct Flight* flight = ItGetLineU(flights, line);
    print("    ", flight->number, 6);
    print(" to ", flight->to, 3);
    printf(", free seats: %d\n", flight->free_seats);
  }
  ItDeleteU(flights);
}

static void book(void) {
  VEM_UC number[6] = u"ZP0710";
  int32_t booking = 0;
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"NUMBER", ZOPTYPE_CHAR, number), ZOP_PARAM_END};
  const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"BOOKING", ZOPTYPE_INT, booking), ZOP_PARAM_END};
  print("It asks for a seat on ", number, 6);
  const VEM_UC* const exception = call(u"BOOK_SEAT", importing, exporting, NULL);
  if (exception == NULL) {
    printf(", and gets booking %d.\n", booking);
  } else {
    print(", and gets the exception ", exception, ZOP_KEY_UNITS);
    puts(".");
  }
}

int main(int argc, char** argv) {
  if (argc != 3) return fputs("usage: flight_client HOST PORT\n", stderr), 2;
  char text[sizeof destination / sizeof(VEM_UC)];
  snprintf(text, sizeof text, "TYPE=E TPNAME=FLIGHTS PCS=2 GWHOST=%s GWSERV=%s", argv[1], argv[2]);
  widen(destination, text);

  show_flights();
  book();
  book();
  show_flights();
}
