// Reads the text of a .doc file.

import WordOleExtractor from "word-extractor/lib/word-ole-extractor.js"
import { openOleContainer, withOfficeErrors } from "#common/office/container.ts"

interface OldDocument {
  /** Each line is a paragraph or a table row. Each cell of a row ends with a tab. */
  body: string
  textBoxes: string
  footnotes: string
  endnotes: string
  comments: string
}

const ENCRYPTED = 0x100
const AS_WRITTEN = { filterUnicode: false }

export async function readOldDocument(bytes: Uint8Array): Promise<OldDocument> {
  const { stream } = openOleContainer(bytes)
  const content = stream("WordDocument")
  if (!content) throw new Error("legacy")
  const text = new Bytes(content)
  if (withOfficeErrors(() => text.readUInt16LE(10)) & ENCRYPTED) throw new Error("password")
  try {
    const document = await new Extractor(stream).extractWordDocument(undefined, text)
    return {
      body: document.getBody(AS_WRITTEN),
      textBoxes: document.getTextboxes({ ...AS_WRITTEN, includeHeadersAndFooters: false }),
      footnotes: document.getFootnotes(AS_WRITTEN),
      endnotes: document.getEndnotes(AS_WRITTEN),
      comments: document.getAnnotations(AS_WRITTEN)
    }
  } catch (error) {
    throw new Error("legacy", { cause: error })
  }
}

/** Takes the streams from `openOleContainer`, because the package's own container reader needs Node. */
class Extractor extends WordOleExtractor {
  readonly #stream: (name: string) => Uint8Array | undefined

  constructor(stream: (name: string) => Uint8Array | undefined) {
    super()
    this.#stream = stream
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
