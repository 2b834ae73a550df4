// Reads the formats within the texts of an .xls file, which the package for spreadsheets skips.

export interface Font {
  isCrossedOut: boolean
  tag: "sup" | "sub" | undefined
}

/** In the flags of a text. */
const [WIDE, HAS_EXTRA, HAS_RUNS] = [1, 4, 8]
/** How many texts there are stands before them, twice. */
const HEADER_BYTES = 8

/**
 * Takes the record with all texts of the workbook, and those that continue it. Returns the texts that have formats within
 * them, as the HTML that the package writes for those of an .xlsx file.
 */
export function readRichTexts(records: readonly Uint8Array[], fonts: readonly Font[]) {
  const texts = new Map<string, string>()
  const reader = createReader(records)
  reader.skip(HEADER_BYTES)
  while (reader.advance()) {
    const length = reader.readNumber(2)
    const flags = reader.readNumber(1)
    const runCount = flags & HAS_RUNS ? reader.readNumber(2) : 0
    const extraBytes = flags & HAS_EXTRA ? reader.readNumber(4) : 0
    const text = reader.readText(length, flags)
    const runs = Array.from({ length: runCount }, () => ({ start: reader.readNumber(2), font: reader.readNumber(2) }))
    reader.skip(extraBytes)
    if (runs.length === 0) continue
    const pieces = runs.map(({ start, font }, index) => toHtml(text.slice(start, runs[index + 1]?.start), fonts[font]))
    texts.set(text, text.slice(0, runs[0]!.start) + pieces.join(""))
  }
  return texts
}

function toHtml(text: string, font: Font | undefined) {
  const shifted = font?.tag ? `<${font.tag}>${text}</${font.tag}>` : text
  return `<span style="">${font?.isCrossedOut ? `<s>${shifted}</s>` : shifted}</span>`
}

function createReader(records: readonly Uint8Array[]) {
  let index = 0
  let at = 0
  const isRecordRead = () => at >= (records[index]?.length ?? 0)

  /** Goes on to the next record at the end of one. Returns false behind the last. */
  function advance() {
    while (index < records.length && isRecordRead()) {
      index++
      at = 0
    }
    return index < records.length
  }

  /** A number never continues in the next record. */
  function readNumber(bytes: number) {
    if (!advance()) return 0
    const digits = records[index]!.subarray(at, at + bytes)
    at += bytes
    return digits.reduceRight((number, byte) => number * 256 + byte, 0)
  }

  /** Where a text continues in the next record, its flags are repeated. */
  function readText(length: number, flags: number) {
    let text = ""
    let size = flags & WIDE ? 2 : 1
    while (text.length < length) {
      const isContinued = isRecordRead()
      if (!advance()) break
      if (isContinued) size = readNumber(1) & WIDE ? 2 : 1
      const bytes = records[index]!.subarray(at, at + (length - text.length) * size)
      at += Math.max(bytes.length, 1)
      text +=
        size === 2 ? new TextDecoder("utf-16le", { ignoreBOM: true }).decode(bytes) : String.fromCharCode(...bytes)
    }
    return text
  }

  function skip(bytes: number) {
    for (let left = bytes; left > 0 && advance();) {
      const skipped = Math.min(left, records[index]!.length - at)
      at += skipped
      left -= skipped
    }
  }

  return { advance, readNumber, readText, skip }
}
