/* What the flight server and its client agree on. */
#ifndef FLIGHTS_H
#define FLIGHTS_H

#include <stdio.h>
#include <zop/zop.h>

struct Flight {
  VEM_UC number[6], from[3], to[3];
  int32_t free_seats;
};

/* The type of a table of flights; 0 when memory is short. */
static inline ZOP_TYPEHANDLE flight_type(void) {
  static const ZOP_TYPE_ELEMENT fields[] = {{u"NUMBER", ZOPTYPE_CHAR, 12, 0},
                                            {u"FROM", ZOPTYPE_CHAR, 6, 0},
                                            {u"TO", ZOPTYPE_CHAR, 6, 0},
                                            {u"FREE_SEATS", ZOPTYPE_INT, 4, 0}};
  ZOP_TYPEHANDLE type;
  return ZopInstallStructureU(u"FLIGHT", fields, 4, &type) == ZOP_OK ? type : 0;
}

/* The library's texts are UTF-16. These programs use only its ASCII part. */
static inline void widen(VEM_UC* wide, const char* text) {
  while ((*wide++ = (VEM_UC)*text++) != 0) continue;
}

static inline void print(const char* before, const VEM_UC* text, size_t most) {
  fputs(before, stdout);
  for (size_t i = 0; i < most && text[i] != 0; ++i) putchar(text[i] < 128 ? text[i] : '?');
}

static inline int tell(const ZOP_ERROR_INFO_EX* error) {
  print("", error->key, sizeof error->key / sizeof(VEM_UC));
  print(": ", error->message, sizeof error->message / sizeof(VEM_UC));
  putchar('\n');
  return 1;
}

#endif
