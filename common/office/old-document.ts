// Reads the text of a .doc file.

import WordOleExtractor from "word-extractor/lib/word-ole-extractor.js"
import { readFormulaField } from "#common/document/formula/field.ts"
import { UNREADABLE_FORMULA } from "#common/document/formula/formula.ts"
import { openOleContainer, withOfficeErrors } from "#common/office/container.ts"
import { formattedRanges, isOn } from "#common/office/old-format.ts"

interface OldDocument {
  /** Each line is a paragraph or a table row. Each cell of a row ends with a tab. */
  body: string
  textBoxes: string
  footnotes: string
  endnotes: string
  comments: string
}

const ENCRYPTED = 0x100
/** The code of the property of characters that were deleted while changes were tracked. */
const DELETED = 0x0800
const HIDDEN = 0x083c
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
  const { stream } = openOleContainer(bytes)
  const content = stream("WordDocument")
  if (!content) throw new Error("legacy")
  const text = new Bytes(content)
  if (withOfficeErrors(() => text.readUInt16LE(10)) & ENCRYPTED) throw new Error("password")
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
  text.replace(/\ue013([^\ue015]*)\ue015/g, (_, code: string) => readFormulaField(code) ?? UNREADABLE_FORMULA)

/** Takes the streams from `openOleContainer`, because the package's own container reader needs Node. */
class Extractor extends WordOleExtractor {
  readonly #stream: (name: string) => Uint8Array | undefined

  constructor(stream: (name: string) => Uint8Array | undefined) {
    super()
    this.#stream = stream
  }

  /** The package would also take colours and the spacing of letters for a deletion. */
  override writeCharacterProperties(file: Uint8Array, table: Uint8Array) {
    for (const { start, end, properties } of formattedRanges(file, table)) {
      if (isOn(properties, DELETED)) this.#erase(start, end, /[^]/g)
      else if (isOn(properties, HIDDEN)) this.#erase(start, end, HIDEABLE)
    }
  }

  /** Takes positions in the file. All lengths must stay, and the package leaves out the characters that are written here. */
  #erase(start: number, end: number, characters: RegExp) {
    for (const piece of this._pieces) {
      const indexOf = (position: number) => Math.max(0, (position - piece.startFilePos) / piece.bpc)
      const erased = piece.text.slice(indexOf(start), indexOf(end))
      piece.text =
        piece.text.slice(0, indexOf(start)) + erased.replace(characters, "\0") + piece.text.slice(indexOf(end))
    }
  }

  override buildDocument() {
    // The package would write "undefined" for soft hyphens, and nothing for those that never break. All lengths must stay.
    const text = this._pieces
      .map((piece) => piece.text)
      .join("")
      .replaceAll("\x1e", "-")
      .replaceAll("\x1f", "\0")
      .replace(FORMULA, (field, code) => START + code.padEnd(field.length - 2) + END)
    let at = 0
    for (const piece of this._pieces) piece.text = text.slice(at, (at += piece.text.length))
    return super.buildDocument()
  }

  override documentStream = async (_: unknown, name: string) => this.#stream(name)
  override streamBuffer = async (content: Uint8Array) => new Bytes(content)
}

/** The functions of Node's `Buffer` that the package uses, which pages don't have. */
class Bytes extends Uint8Array {
  readonly #view = () => new DataView(this.buffer, this.byteOffset, this.byteLength)

  readUInt8 = (at: number) => this.#view().getUint8(at)
  readUInt16LE = (at: number) => this.#view().getUint16(at, true)
  readUInt32LE = (at: number) => this.#view().getUint32(at, true)

  override toString(encoding = "") {
    if (encoding === "ucs2") return new TextDecoder("utf-16le", { ignoreBOM: true }).decode(this)
    // These few bytes have no character, for which the package would write "undefined".
    return new TextDecoder("windows-1252").decode(this).replace(/[\x80-\x9f]/g, " ")
  }
}
