// Reads RTF files. Statistics programs write their tables in this format, often under the name .doc.

import { fromSymbolFont } from "#common/document/symbol-font.ts"
import { crossOut, LOWERED, RAISED } from "#common/document/text-marks.ts"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import type { OldDocument } from "#common/old-office/old-text.ts"

/**
 * Characters in a font of this charset stand for symbols, so `write` translates them with
 * `fromSymbolFont`.
 */
const SYMBOL_CHARSET = 2
/** Escaped bytes are in the encoding of their font, or else in that of the document. */
const ENCODINGS_BY_CHARSET = new Map([
  [SYMBOL_CHARSET, "windows-1252"],
  [128, "shift_jis"],
  [129, "euc-kr"],
  [134, "gb18030"],
  [136, "big5"],
  [161, "windows-1253"],
  [162, "windows-1254"],
  [163, "windows-1258"],
  [177, "windows-1255"],
  [178, "windows-1256"],
  [186, "windows-1257"],
  [204, "windows-1251"],
  [222, "windows-874"],
  [238, "windows-1250"]
])
/**
 * Labels for the number after `\ansicpg`. Pages 1250 to 1258 aren't listed, because `readRichText`
 * builds their labels from the number.
 */
const ENCODINGS_BY_PAGE = new Map([
  [874, "windows-874"],
  [932, "shift_jis"],
  [936, "gb18030"],
  [949, "euc-kr"],
  [950, "big5"],
  [10_000, "macintosh"],
  [54_936, "gb18030"],
  [65_001, "utf-8"]
])

/** Control words, escaped bytes, other signs, the limits of groups, and text. */
const TOKENS = /(\\\*\s*)?\\([a-z]+)(-?\d+)? ?|\\'([\da-f]{2})|\\([^])|([{}])|([^\\{}\r\n]+)/gi
/** Groups without text of the document. */
const SKIPPED = new Set(
  `fonttbl colortbl stylesheet info pict objdata fldinst header headerl headerr headerf footer footerl footerr footerf
  ftnsep ftnsepc ftncn aftnsep aftnsepc aftncn xe tc filetbl nonshppict atnid atnauthor atntime atndate atnref`.split(
    /\s+/
  )
)
/** Old programs skip all groups with a star, but these have text. */
const SHOWN = new Set(["annotation", "shpinst"])
/**
 * `obey` looks here before it considers skipping, so a group of these is read even if it has a
 * star.
 */
const PARTS: Record<string, keyof OldDocument> = {
  footnote: "footnotes",
  annotation: "comments",
  shptxt: "textBoxes"
}
/**
 * The cells of a nested table become spaces, so that its text stays within one cell of the outer
 * table.
 */
const CHARACTERS: Record<string, string> = {
  par: "\n",
  sect: "\n",
  line: "\n",
  tab: "\t",
  emdash: "—",
  endash: "–",
  bullet: "•",
  lquote: "‘",
  rquote: "’",
  ldblquote: "“",
  rdblquote: "”",
  nestcell: " ",
  nestrow: " "
}
/**
 * What a backslash before a sign gives. Signs that aren't listed give no text.
 */
const SIGNS: Record<string, string> = { "~": " ", _: "-", "\n": "\n", "\r": "\n", "\\": "\\", "{": "{", "}": "}" }

interface Font {
  name: string
  charset: number
}

/** What a group inherits from the one around it. */
interface Group {
  part: keyof OldDocument
  isSkipped: boolean
  isHidden: boolean
  isCrossedOut: boolean
  /** The sign before each raised or lowered character. */
  shift: string
  font: number
  /** How many characters for old programs follow each Unicode character. */
  substitutes: number
}

/**
 * Goes through the tokens once. `group` holds the current formatting, and `write` appends to the
 * part that the group belongs to. Only the body is cut into cells, so a footnote in the middle of
 * a cell doesn't disturb the row.
 */
export function readRichText(bytes: Uint8Array): OldDocument {
  const source = decodeAnyEncoding(bytes)
  const fonts = readFonts(source)
  // Without `\ansicpg` this is NaN, which is in no map and no range, so the encoding falls back to
  // windows-1252.
  const page = Number(/\\ansicpg(\d+)/.exec(source)?.[1])
  const ownEncoding = ENCODINGS_BY_PAGE.get(page) ?? (page >= 1250 && page <= 1258 ? `windows-${page}` : "windows-1252")
  const decoderOf = (font: number) =>
    new TextDecoder(ENCODINGS_BY_CHARSET.get(fonts.get(font)?.charset ?? 0) ?? ownEncoding)
  // What `\plain` resets. The part, the skipping and the number of substitutes aren't among it, so
  // they outlast it.
  const plain = { isHidden: false, isCrossedOut: false, shift: "", font: Number(/\\deff(\d+)/.exec(source)?.[1] ?? 0) }

  const document = { body: "", textBoxes: "", footnotes: "", endnotes: "", comments: "" }
  // Holds copies, because `obey` changes the current group in place. A surplus closing brace finds
  // the list empty and leaves the group as it is.
  const outerGroups: Group[] = []
  let group: Group = { ...plain, part: "body", isSkipped: false, substitutes: 1 }
  let decoder = decoderOf(group.font)
  let substitutesLeft = 0
  /** The text before the current cell or paragraph. */
  const finished: string[] = []

  // Every change of font has to go through here, so that the decoder fits it. With the same font
  // the decoder is kept, along with the first byte of a character that it may still hold.
  function enter(next: Group) {
    if (next.font !== group.font) decoder = decoderOf(next.font)
    group = next
  }

  function write(text: string) {
    if (group.isSkipped || group.isHidden || text === "") return
    const font = fonts.get(group.font)
    const readable =
      font?.charset === SYMBOL_CHARSET
        ? text.replace(/[!-\u{ff}\u{f020}-\u{f0ff}]/gu, (sign) => toSymbol(sign, font))
        : text
    // Each character gets its own sign, a surrogate pair in one string only one. Line breaks get
    // none, since `.` doesn't match them.
    const shifted = group.shift ? readable.replace(/./gu, `${group.shift}$&`) : readable
    document[group.part] += group.isCrossedOut ? crossOut(shifted) : shifted
  }

  /** The second byte of a Chinese character can be a letter, which isn't escaped. */
  const writeBytes = (bytes: Uint8Array) => write(decoder.decode(bytes, { stream: true }))

  function writeText(text: string) {
    if (group.isSkipped) return
    const shown = text.slice(substitutesLeft)
    substitutesLeft = Math.max(0, substitutesLeft - text.length)
    // Some programs don't escape what isn't ASCII.
    if (/[^\0-\x7f]/.test(shown)) write(shown)
    else writeBytes(new TextEncoder().encode(shown))
  }

  /** Puts each row of a table on a line, and a tab behind each cell. */
  function endCell(end: string) {
    if (group.isSkipped || group.part !== "body") return
    // Paragraphs within a cell are joined, so that the row stays on one line: `绿地率\par (%)`
    // becomes `绿地率 (%)`.
    finished.push(document.body.trim().replace(/\s+/g, " "), end)
    document.body = ""
  }

  function obey(word: string, value: number | undefined, isOptional: boolean) {
    // A switch without a number is on. Only an explicit zero, as in `\v0`, turns it off.
    const isOn = value !== 0
    const part = PARTS[word]
    const character = CHARACTERS[word]
    if (part) {
      Object.assign(group, { part, isSkipped: false })
      // Keeps this note or box apart from the one before it in the same part.
      document[part] += "\n"
    } else if (SKIPPED.has(word) || (isOptional && !SHOWN.has(word))) group.isSkipped = true
    else if (character) write(character)
    else if (word === "u" && value !== undefined) {
      write(String.fromCharCode(value & 0xffff))
      substitutesLeft = group.substitutes
    } else if (word === "uc") group.substitutes = value ?? 1
    else if (word === "plain") enter({ ...group, ...plain })
    else if (word === "f") enter({ ...group, font: value ?? 0 })
    else if (word === "v" || word === "deleted") group.isHidden = isOn
    else if (word === "strike" || word === "striked") group.isCrossedOut = isOn
    else if (word === "super" || word === "up") group.shift = isOn ? RAISED : ""
    else if (word === "sub" || word === "dn") group.shift = isOn ? LOWERED : ""
    else if (word === "nosupersub") group.shift = ""
    else if (word === "trowd" && !group.isSkipped && group.part === "body") {
      // Sets aside the text before the table with its line breaks. Otherwise `endCell` would fold
      // it into the first cell.
      finished.push(document.body)
      document.body = ""
    } else if (word === "cell") endCell("\t")
    else if (word === "row") endCell("\n")
  }

  // Plain line breaks in the source match no token and are passed over. They only wrap the lines
  // of the file.
  for (const [, star, word, number, byte, sign, brace, text] of source.matchAll(TOKENS)) {
    if (text) writeText(text)
    else if (byte && substitutesLeft > 0) substitutesLeft--
    else if (byte) writeBytes(Uint8Array.of(Number.parseInt(byte, 16)))
    else {
      substitutesLeft = 0
      if (word) obey(word, number === undefined ? undefined : Number(number), star !== undefined)
      else if (sign) write(SIGNS[sign] ?? "")
      else if (brace === "{") outerGroups.push({ ...group })
      else enter(outerGroups.pop() ?? group)
    }
  }
  return { ...document, body: finished.join("") + document.body }
}

const toSymbol = (sign: string, { name }: Font) => fromSymbolFont(sign.codePointAt(0)!, name)

/**
 * Each entry ends with a semicolon. From `{\f0\froman Times{\*\falt Arial};}` the inner group, the
 * control words and the braces are removed, which leaves `Times`. An entry without a number is
 * ignored.
 */
function readFonts(source: string) {
  const start = source.indexOf("\\fonttbl")
  // The table ends at the first control word that can only come after it, or else at the end of
  // the source.
  const end = source.slice(start).search(/\\(?:colortbl|stylesheet|pard|info)\b/)
  const fonts = new Map<number, Font>()
  if (start < 0) return fonts
  for (const entry of source.slice(start, end < 0 ? undefined : start + end).split(";")) {
    const name = entry.replace(/\{\\\*[^{}]*\}|\\[a-z]+-?\d* ?|[{}]/g, "").trim()
    const id = /\\f(\d+)/.exec(entry)?.[1]
    if (id) fonts.set(Number(id), { name, charset: Number(/\\fcharset(\d+)/.exec(entry)?.[1] ?? 0) })
  }
  return fonts
}
