/* The table block of printers that halftone by themselves: the halftone module writes it, the core puts the
   page's blocks together. Chunks of a tag, the length of what follows, 32 bits each, and so many bytes. */
#ifndef QXHR_TABLE_BLOCK_H_
#define QXHR_TABLE_BLOCK_H_

/* A slot is the number by which printers know an ink. */
enum TableChunk {
  kTableEnd = 0,
  kTableGrey = 0x20,
  kTableRgb = 0x1010,
  kTableCmyk = 0x1030,
  kTableSecondCmyk = 0x103A, /* of the page's second conversion */
  kTableDots = 0x10000,      /* + slot */
  kTableGridInformation = 0x20001,
  kTablePlaces = 0x30001, /* of the input values, on the printer's grid */
  kTableGridPlaces = 0x30002,
  kTableScreenCount = 0x40000,
  kTableScreen = 0x40010,      /* + number */
  kTableScreenIndex = 0x40101, /* + 16 x slot */
  kTableScreenOffset = 0x50000 /* + slot */
};

#endif
