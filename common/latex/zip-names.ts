// Decodes the file names in a ZIP archive. Windows writes the encoding of its language, such as GB18030, and macOS writes
// UTF-8, and neither declares it.

import type { Entry } from "@zip.js/zip.js/lib/zip-core-native.js"
import { type Encoding, guessEncoding } from "#common/encoding/encoding.ts"

/** In the upper byte of the version that has made an entry. */
const UNIX_SYSTEMS = [3, 19]
const UTF8_THREE_BYTES = 0xe0
const LINE_FEED = 0x0a

/**
 * Decided for the whole archive, because some names such as 图 and 图片 in GB18030 happen to be valid UTF-8 with other
 * characters.
 */
export function decodeZipNames(entries: readonly Entry[]) {
  const undeclared = entries.filter((entry) => !isDeclaredUnicode(entry))
  const isUtf8 =
    undeclared.every(({ rawFilename }) => isValidUtf8(rawFilename)) &&
    undeclared.some(
      ({ rawFilename, versionMadeBy }) =>
        UNIX_SYSTEMS.includes(versionMadeBy >> 8) || rawFilename.some((byte) => byte >= UTF8_THREE_BYTES)
    )
  const decoder = new TextDecoder(isUtf8 ? "utf-8" : guessWindowsEncoding(undeclared))
  return entries.map((entry) => (isDeclaredUnicode(entry) ? entry.filename : decoder.decode(entry.rawFilename)))
}

/** Western Windows writes the encodings of DOS, which `guessEncoding` doesn't know. */
const WINDOWS_ENCODINGS: readonly Encoding[] = ["big5", "shift_jis", "euc-kr", "ibm866"]

function guessWindowsEncoding(entries: readonly Entry[]) {
  const names = entries.flatMap(({ rawFilename }) => [...rawFilename, LINE_FEED])
  const encoding = guessEncoding(Uint8Array.from(names), "gb18030")
  return WINDOWS_ENCODINGS.includes(encoding) ? encoding : "gb18030"
}

/** Whether the archive declares that the name is in Unicode, by its flag or its extra field. */
const isDeclaredUnicode = (entry: Entry) => entry.bitFlag?.languageEncodingFlag || entry.extraFieldUnicodePath?.valid

const isValidUtf8 = (bytes: Uint8Array) => !new TextDecoder().decode(bytes).includes("\uFFFD")
