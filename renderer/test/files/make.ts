// Creates files for the previews, because these are easier to generate than to store.

import { TextReader, Uint8ArrayWriter, ZipWriter } from "@zip.js/zip.js/lib/zip-core-native.js"

export const bytesOf = (text: string) => new TextEncoder().encode(text)

export const fetchBytes = async (address: string) => new Uint8Array(await (await fetch(address)).arrayBuffer())

export async function zip(files: Record<string, string>, encodeText?: (name: string) => Uint8Array) {
  const options = { useWebWorkers: false, ...(encodeText && { encodeText, useUnicodeFileNames: false }) }
  const writer = new ZipWriter(new Uint8ArrayWriter(), options)
  for (const [name, text] of Object.entries(files)) await writer.add(name, text ? new TextReader(text) : undefined)
  return writer.close()
}

/** Returns only a ZIP file's central directory, which is enough for a listing. */
export function zipOfNames(names: string[]) {
  const records = names.flatMap((name) => [
    ...longs(0x02014b50, 0, 0, 0, 0, 0, 0, name.length, 0, 0, 0),
    ...shorts(0),
    ...bytesOf(name)
  ])
  const end = [...longs(0x06054b50, 0), ...shorts(names.length, names.length), ...longs(records.length, 0), 0, 0]
  return new Uint8Array([...records, ...end])
}

const TIFF_TAGS = {
  width: 256,
  height: 257,
  bitsPerSample: 258,
  compression: 259,
  photometry: 262,
  stripOffset: 273,
  rowsPerStrip: 278,
  stripBytes: 279
}

/** Black pages with one bit per pixel, compressed with Deflate. With `circular`, the last page refers to the first. */
export async function tiff(pages: [width: number, height: number][], circular = false) {
  const largest = Math.max(...pages.map(([width, height]) => Math.ceil(width / 8) * height))
  const stream = new Blob([new Uint8Array(largest)]).stream().pipeThrough(new CompressionStream("deflate"))
  const strip = new Uint8Array(await new Response(stream).arrayBuffer())
  const headerBytes = 8
  const directoryBytes = 2 + Object.keys(TIFF_TAGS).length * 12 + 4
  const offsetOf = (page: number) => headerBytes + strip.length + page * directoryBytes
  const directories = pages.flatMap(([width, height], page) => {
    const values: Record<keyof typeof TIFF_TAGS, number> = {
      width,
      height,
      bitsPerSample: 1,
      compression: 8,
      photometry: 1,
      stripOffset: headerBytes,
      rowsPerStrip: height,
      stripBytes: strip.length
    }
    const entries = Object.entries(TIFF_TAGS).flatMap(([name, tag]) => [
      ...shorts(tag, 4),
      ...longs(1, values[name as keyof typeof TIFF_TAGS])
    ])
    const next = page + 1 < pages.length ? offsetOf(page + 1) : circular ? offsetOf(0) : 0
    return [...shorts(Object.keys(TIFF_TAGS).length), ...entries, ...longs(next)]
  })
  return new Uint8Array([...shorts(0x4949, 42), ...longs(offsetOf(0)), ...strip, ...directories])
}

/** Every page contains 中文 in a font that isn't embedded, as in older Chinese journals. */
export const chinesePdf = (pages: number) =>
  bytesOf(`%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R/OpenAction<</S/JavaScript/JS(app.alert(1))>>>> endobj
2 0 obj <</Type/Pages/Count ${pages}/Kids[${Array.from({ length: pages }, (_, page) => `${10 + page} 0 R`).join(" ")}]
  /MediaBox[0 0 595 842]/Resources<</Font<</F 4 0 R>>>>>> endobj
3 0 obj <</Length 39>> stream
BT /F 40 Tf 72 720 Td <D6D0CEC4> Tj ET
endstream endobj
4 0 obj <</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/GBK-EUC-H/DescendantFonts[<</Type/Font
  /Subtype/CIDFontType0/BaseFont/STSong-Light/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 2>>
  /FontDescriptor<</Type/FontDescriptor/FontName/STSong-Light/Flags 6>>>>]>> endobj
${Array.from({ length: pages }, (_, page) => `${10 + page} 0 obj <</Type/Page/Parent 2 0 R/Contents 3 0 R>> endobj`).join("\n")}
trailer <</Root 1 0 R>>`)

const shorts = (...values: number[]) => new Uint8Array(new Uint16Array(values).buffer)
const longs = (...values: number[]) => new Uint8Array(new Uint32Array(values).buffer)
