/* The library from a program in C: a table of three lines, sorted by hand. */
#include <stdio.h>
#include <zop/zop.h>

struct City {
  char name[24];
  uint32_t inhabitants;
};

int main(void) {
  static const struct City cities[] = {{"Lisbon", 545796}, {"Tallinn", 457572}, {"Valletta", 5157}};
  ITAB_H table = ItCreateU(u"CITIES", sizeof(struct City), 3, 0);
  if (!table) {
    fputs("no memory for the table\n", stderr);
    return 1;
  }
  for (uint32_t i = 0; i < 3; i++) {
    struct City* first = ItInsLineU(table, 1);
    *first = cities[i];
  }
  for (uint32_t line = 1; line <= ItFillU(table); line++) {
    const struct City* city = ItGetLineU(table, line);
    printf("%u. %-10s %6u\n", (unsigned)line, city->name, (unsigned)city->inhabitants);
  }
  ItDeleteU(table);
  return 0;
}
