// Reads the names that an embedded font gives to its characters, such as "lessorsimilar". Of these, pdf.js knows only the usual
// ones, and returns codes for all others.

/** The tables that pdf.js writes into each font with named characters: one maps characters to glyphs, one has the names. */
const CHARACTER_MAP = "cmap"
const GLYPHS = "CFF "

/** The number of names that are in no font, because all programs know them. */
const USUAL_NAMES = 391
const NO_NAME = 0

/** Operators of a font's dictionary. The first ones have the numbers of names that describe the font. */
const DESCRIPTIONS = [0, 1, 2, 3, 4]
const NAMES_OF_GLYPHS = 15
const GLYPH_PROGRAMS = 17

/** Returns the unusual names by the characters that pdf.js maps to them, or an empty map if the font has none. */
export function glyphNamesOf(font: Uint8Array): ReadonlyMap<string, string> {
  try {
    return readNames(new DataView(font.buffer, font.byteOffset, font.byteLength))
  } catch (error) {
    // A damaged font ends too early.
    if (error instanceof RangeError) return new Map()
    throw error
  }
}

function readNames(bytes: DataView): ReadonlyMap<string, string> {
  const tables = tablesOf(bytes)
  const map = tables.get(CHARACTER_MAP)
  const glyphs = tables.get(GLYPHS)
  if (map === undefined || glyphs === undefined) return new Map()
  const names = namesIn(bytes, glyphs)
  return new Map(
    glyphsByCharacter(bytes, map).flatMap(([character, glyph]): [string, string][] => {
      const name = names[glyph]
      return name ? [[String.fromCharCode(character), name]] : []
    })
  )
}

function tablesOf(bytes: DataView) {
  const count = bytes.getUint16(4)
  return new Map(
    Array.from({ length: count }, (_, index): [string, number] => {
      const entry = 12 + 16 * index
      return [textAt(bytes, entry, entry + 4), bytes.getUint32(entry + 8)]
    })
  )
}

const textAt = (bytes: DataView, start: number, end: number) =>
  String.fromCharCode(...new Uint8Array(bytes.buffer, bytes.byteOffset + start, end - start))

/** The first part of the table has ranges of characters, whose glyphs follow each other or are listed behind the ranges. */
function glyphsByCharacter(bytes: DataView, table: number) {
  const part = table + bytes.getUint32(table + 8)
  const length = bytes.getUint16(part + 6)
  const ends = part + 14
  const starts = ends + length + 2
  const steps = starts + length
  const lists = steps + length
  const pairs: [character: number, glyph: number][] = []
  for (let range = 0; range < length; range += 2) {
    const start = bytes.getUint16(starts + range)
    const end = bytes.getUint16(ends + range)
    const step = bytes.getUint16(steps + range)
    const list = bytes.getUint16(lists + range)
    for (let character = start; character <= end && character < 0xffff; character++) {
      const listed = lists + range + list + 2 * (character - start)
      pairs.push([character, list === 0 ? (character + step) & 0xffff : bytes.getUint16(listed)])
    }
  }
  return pairs
}

/** Returns the unusual names by the numbers of their glyphs. */
function namesIn(bytes: DataView, table: number) {
  const fontNames = listAt(bytes, table + bytes.getUint8(table + 2))
  const dictionaries = listAt(bytes, fontNames.end)
  const names = listAt(bytes, dictionaries.end)
  const dictionary = entriesOf(bytes, dictionaries.places[0]!)
  const numbers = dictionary.get(NAMES_OF_GLYPHS)?.[0]
  const programs = dictionary.get(GLYPH_PROGRAMS)?.[0]
  // Fonts with thousands of characters number them.
  if (!numbers || !programs || bytes.getUint8(table + numbers) !== 0) return []
  const count = bytes.getUint16(table + programs)
  const used = Array.from({ length: count - 1 }, (_, index) => bytes.getUint16(table + numbers + 1 + 2 * index))
  if (used[0] === NO_NAME) {
    // pdf.js writes each name to the glyph behind its own. That of the last one is left over.
    used.shift()
    const known = new Set([...used, ...DESCRIPTIONS.flatMap((operator) => dictionary.get(operator) ?? [])])
    const left = names.places.map((_, index) => index + USUAL_NAMES).filter((number) => !known.has(number))
    used.push(left.length === 1 ? left[0]! : NO_NAME)
  }
  return [NO_NAME, ...used].map((number) => {
    const place = names.places[number - USUAL_NAMES]
    return place && textAt(bytes, ...place)
  })
}

/** Returns where each entry of a list starts and ends. */
function listAt(bytes: DataView, start: number) {
  const count = bytes.getUint16(start)
  if (count === 0) return { places: [], end: start + 2 }
  const size = bytes.getUint8(start + 2)
  const first = start + 2 + (count + 1) * size
  const offsets = Array.from({ length: count + 1 }, (_, index) => {
    const place = start + 3 + index * size
    return Array.from({ length: size }, (_each, byte) => bytes.getUint8(place + byte)).reduce(
      (sum, byte) => sum * 256 + byte
    )
  })
  const places = offsets.slice(1).map((end, index): [number, number] => [first + offsets[index]!, first + end])
  return { places, end: first + offsets.at(-1)! }
}

/** Returns the numbers before each operator. */
function entriesOf(bytes: DataView, [start, end]: readonly [number, number]) {
  const entries = new Map<number, number[]>()
  let numbers: number[] = []
  let place = start
  while (place < end) {
    const byte = bytes.getUint8(place++)
    if (byte <= 21) {
      // Operators behind a 12 have two bytes.
      entries.set(byte === 12 ? 1200 + bytes.getUint8(place++) : byte, numbers)
      numbers = []
    } else if (byte === 28) {
      numbers.push(bytes.getInt16(place))
      place += 2
    } else if (byte === 29) {
      numbers.push(bytes.getInt32(place))
      place += 4
    } else if (byte === 30) {
      // A decimal number ends with a half byte of 15.
      while ((bytes.getUint8(place++) & 0xf) !== 0xf);
      numbers.push(Number.NaN)
    } else if (byte < 247) numbers.push(byte - 139)
    else if (byte < 251) numbers.push((byte - 247) * 256 + bytes.getUint8(place++) + 108)
    else numbers.push(-(byte - 251) * 256 - bytes.getUint8(place++) - 108)
  }
  return entries
}
