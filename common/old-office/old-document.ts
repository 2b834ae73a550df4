// Reads the text of a .doc file, which can also be an RTF file.

import WordOleExtractor from "word-extractor/lib/word-ole-extractor.js"
import { readFormulaField } from "#common/document/formula/field.ts"
import { UNREADABLE_FORMULA } from "#common/document/formula/formula.ts"
import { fromSymbolFont } from "#common/document/symbol-font.ts"
import { CROSSED_OUT, LOWERED, RAISED, removeMarks } from "#common/document/text-marks.ts"
import { openOleContainer, withOfficeErrors } from "#common/old-office/container.ts"
import { fontNames, type FormattedRange, formattedRanges, isOn } from "#common/old-office/old-format.ts"
import type { OldDocument } from "#common/old-office/old-text.ts"
import { readRichText } from "#common/old-office/rich-text.ts"
import { isRichText } from "#common/old-office/signature.ts"
import { viewOf } from "#common/old-office/view.ts"

/** Where the flags of the file are. */
const FLAGS_AT = 10
const ENCRYPTED = 0x100
/** The code of the property of characters that were deleted while changes were tracked. */
const DELETED = 0x0800
const HIDDEN = 0x083c
const [CROSSED_OUT_ONCE, CROSSED_OUT_TWICE] = [0x0837, 0x2a53]
/** Its value is 1 for raised characters, and 2 for lowered ones. */
const SHIFT = 0x2a48
/** Half points by which characters are raised or lowered. Fewer only make them look better. */
const POSITION = 0x4845
const MIN_POSITION = 4
const SHIFT_SIGNS = ["", RAISED, LOWERED]
/** The number of a font and a character of it, which is printed in place of the one in the text. */
const SYMBOL = 0x6a09
/** The parts of a document in the order of their text, as the package names them. */
const PARTS = ["ccpText", "ccpFtn", "ccpHdd", "ccpAtn", "ccpEdn", "ccpTxbx", "ccpHdrTxbx"]
/** Marks must not be torn apart by the ends of lines, cells and fields. */
// oxlint-disable-next-line no-control-regex -- They are what it looks for.
const PLAIN_TEXT = /[^\x00-\x1f\ue013\ue015]+/g
/** The ends of lines and cells, and what encloses fields, stay also where the text around them is hidden. */
// oxlint-disable-next-line no-control-regex -- They are what it looks for.
const HIDEABLE = /[^\x07\r\x13-\x15]/g
const AS_WRITTEN = { filterUnicode: false }
/** Stand around the code of a formula. In the file, these are control characters, at which the package removes fields. */
const [START, END] = ["\ue013", "\ue015"]
/** Fields contain their code, and their result behind another control character. */
// oxlint-disable-next-line no-control-regex -- They are what it looks for.
const FORMULA = /\x13(\s*(?:EQ\b|EMBED\s+Equation)[^\x13-\x15]*)(?:\x14[^\x13-\x15]*)?\x15/gi

export async function readOldDocument(bytes: Uint8Array): Promise<OldDocument> {
  if (isRichText(bytes)) return readRichText(bytes)
  const { stream } = openOleContainer(bytes)
  const content = stream("WordDocument")
  if (!content) throw new Error("legacy")
  const text = new Bytes(content)
  if (withOfficeErrors(() => text.readUInt16LE(FLAGS_AT)) & ENCRYPTED) throw new Error("password")
  try {
    const document = await new Extractor(stream).extractWordDocument(undefined, text)
    return {
      body: withFormulas(document.getBody(AS_WRITTEN)),
      textBoxes: withFormulas(document.getTextboxes({ ...AS_WRITTEN, includeHeadersAndFooters: false })),
      footnotes: withFormulas(document.getFootnotes(AS_WRITTEN)),
      endnotes: withFormulas(document.getEndnotes(AS_WRITTEN)),
      comments: document.getAnnotations(AS_WRITTEN)
    }
  } catch (error) {
    throw new Error("legacy", { cause: error })
  }
}

const withFormulas = (text: string) =>
  text.replace(
    /\ue013([^\ue015]*)\ue015/g,
    (_, code: string) => readFormulaField(removeMarks(code)) ?? UNREADABLE_FORMULA
  )

/** Takes the streams from `openOleContainer`, because the package's own container reader needs Node. */
class Extractor extends WordOleExtractor {
  readonly #stream: (name: string) => Uint8Array | undefined
  /** The places of text that gets a mark, counted in characters. */
  readonly #symbols = new Map<number, string>()
  readonly #marked: { sign: string; start: number; end: number }[] = []

  constructor(stream: (name: string) => Uint8Array | undefined) {
    super()
    this.#stream = stream
  }

  /** The package would also take colours and the spacing of letters for a deletion. */
  override writeCharacterProperties(file: Uint8Array, table: Uint8Array) {
    const fonts = fontNames(file, table)
    for (const range of formattedRanges(file, table)) {
      const { start, end, properties } = range
      if (isOn(properties, DELETED)) this.#erase(start, end, /[^]/g)
      else if (isOn(properties, HIDDEN)) this.#erase(start, end, HIDEABLE)
      else this.#readFormat(range, fonts)
    }
  }

  #readFormat({ start: rangeStart, end: rangeEnd, properties }: FormattedRange, fonts: readonly string[]) {
    const symbol = properties.get(SYMBOL)
    const isCrossedOut = isOn(properties, CROSSED_OUT_ONCE) || isOn(properties, CROSSED_OUT_TWICE)
    const shift = SHIFT_SIGNS[properties.get(SHIFT) ?? 0] ?? ""
    const position = shift ? "" : signOfPosition(properties.get(POSITION) ?? 0)
    const signs = [shift, isCrossedOut ? CROSSED_OUT : ""].filter(Boolean)
    if (symbol === undefined && position === "" && signs.length === 0) return
    for (const { piece, from, to } of this.#placesOf(rangeStart, rangeEnd)) {
      const start = piece.startCp + from
      // A line that is raised as a whole has no raised characters.
      const [before, last, behind] = [piece.text[from - 1], piece.text[to - 1], piece.text[to]]
      const isWholeLine = isLineEnd(before) && (isLineEnd(last) || isLineEnd(behind))
      if (position && !isWholeLine) this.#marked.push({ sign: position, start, end: piece.startCp + to })
      if (symbol !== undefined) this.#symbols.set(start, fromSymbolFont(symbol >>> 16, fonts[symbol & 0xffff]))
      for (const sign of signs) this.#marked.push({ sign, start, end: piece.startCp + to })
    }
  }

  /** All lengths must stay, and the package leaves out the characters that are written here. */
  #erase(start: number, end: number, characters: RegExp) {
    for (const { piece, from, to } of this.#placesOf(start, end))
      piece.text =
        piece.text.slice(0, from) + piece.text.slice(from, to).replace(characters, "\0") + piece.text.slice(to)
  }

  /** Takes positions in the file. */
  #placesOf(start: number, end: number) {
    return this._pieces
      .map((piece) => {
        const indexOf = (position: number) =>
          Math.min(piece.text.length, Math.max(0, (position - piece.startFilePos) / piece.bpc))
        return { piece, from: indexOf(start), to: indexOf(end) }
      })
      .filter(({ from, to }) => from < to)
  }

  override buildDocument() {
    // The package would write "undefined" for soft hyphens, and nothing for those that never break. All lengths must stay.
    const text = this._pieces
      .map((piece) => piece.text)
      .join("")
      .replaceAll("\x1e", "-")
      .replaceAll("\x1f", "\0")
      .replace(FORMULA, (field, code) => START + code.padEnd(field.length - START.length - END.length) + END)
    const marked = this.#writeMarks(text)
    this._pieces = [{ text: marked, startCp: 0, endCp: marked.length, startFilePos: 0, bpc: 2 }]
    return super.buildDocument()
  }

  #writeMarks(text: string) {
    if (this.#marked.length + this.#symbols.size === 0) return text
    const characters = text.split("")
    for (const [at, symbol] of this.#symbols) characters[at] = symbol
    for (const { sign, start, end } of this.#marked)
      for (const { 0: passage, index } of text.slice(start, end).matchAll(PLAIN_TEXT)) {
        if (passage.trim() === "") continue
        const first = start + index
        const last = first + passage.length - 1
        if (sign === CROSSED_OUT) {
          characters[first] = sign + characters[first]
          characters[last] += sign
        } else for (let at = first; at <= last; at++) characters[at] = sign + characters[at]
      }
    let at = 0
    for (const part of PARTS) {
      const length = this._boundaries[part] ?? 0
      this._boundaries[part] = characters.slice(at, at + length).join("").length
      at += length
    }
    return characters.join("")
  }

  override documentStream = async (_: unknown, name: string) => this.#stream(name)
  override streamBuffer = async (content: Uint8Array) => new Bytes(content)
}

const isLineEnd = (character = "\r") => character === "\r" || character === "\x07"

function signOfPosition(unsigned: number) {
  const position = (unsigned << 16) >> 16
  if (Math.abs(position) < MIN_POSITION) return ""
  return position > 0 ? RAISED : LOWERED
}

/** The functions of Node's `Buffer` that the package uses, which pages don't have. */
class Bytes extends Uint8Array {
  readonly #view = () => viewOf(this)

  readUInt8 = (at: number) => this.#view().getUint8(at)
  readUInt16LE = (at: number) => this.#view().getUint16(at, true)
  readUInt32LE = (at: number) => this.#view().getUint32(at, true)

  override toString(encoding = "") {
    if (encoding === "ucs2") return new TextDecoder("utf-16le", { ignoreBOM: true }).decode(this)
    // These few bytes have no character, for which the package would write "undefined".
    return new TextDecoder("windows-1252").decode(this).replace(/[\x80-\x9f]/g, " ")
  }
}
