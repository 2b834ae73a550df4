// Builds a small PDF without an embedded font. Reading its Chinese text needs the character maps of the reader.

const LINE_HEIGHT = 16

/**
 * Each page is a list of lines. `info` holds entries of the information dictionary, `xmp` an XMP packet in ASCII, and
 * `annotations` the entries of those on the first page, which are the objects from `FIRST_ANNOTATION` on.
 */
export function pdfOf(
  pages: readonly (readonly string[])[],
  { encrypted = false, info = "", xmp = "", annotations = [] as readonly string[] } = {}
) {
  const contents = pages.map((lines) => {
    const shown = lines.map(
      (line) => `<${Buffer.from(line, "utf16le").swap16().toString("hex")}> Tj 0 -${LINE_HEIGHT} Td`
    )
    return `BT /F 12 Tf 50 700 Td ${shown.join("\n")} ET`
  })
  const pageOf = (index: number) => 10 + 2 * index
  const references = annotations.map((_, index) => `${FIRST_ANNOTATION + index} 0 R`).join(" ")
  const objects = new Map([
    [1, `<</Type/Catalog/Pages 2 0 R/Metadata 7 0 R/AcroForm<</SigFlags 3/Fields[${references}]>>>>`],
    [2, `<</Type/Pages/Count ${pages.length}/Kids[${pages.map((_, index) => `${pageOf(index)} 0 R`).join(" ")}]>>`],
    [3, "<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UCS2-H/DescendantFonts[4 0 R]>>"],
    [4, `<</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light/CIDSystemInfo ${CHINESE}/FontDescriptor 5 0 R>>`],
    [5, "<</Type/FontDescriptor/FontName/STSong-Light/Flags 4/Ascent 880/Descent -120>>"],
    [6, `<<${info}>>`],
    [7, `<</Type/Metadata/Subtype/XML/Length ${xmp.length}>>stream\n${xmp}\nendstream`],
    ...contents.flatMap((content, index): [number, string][] => [
      [
        pageOf(index),
        `<</Type/Page/Parent 2 0 R${SIZE}/Contents ${pageOf(index) + 1} 0 R/Resources<</Font<</F 3 0 R>>>>` +
          `/Annots[${index === 0 ? references : ""}]>>`
      ],
      [pageOf(index) + 1, `<</Length ${content.length}>>stream\n${content}\nendstream`]
    ]),
    ...annotations.map((entries, index): [number, string] => [FIRST_ANNOTATION + index, `<</Type/Annot${entries}>>`])
  ])
  const body = [...objects].map(([number, content]) => `${number} 0 obj\n${content}\nendobj\n`).join("")
  return Buffer.from(`%PDF-1.4\n${body}trailer\n<</Root 1 0 R/Info 6 0 R${encrypted ? LOCK : ""}>>\n%%EOF\n`)
}

export const FIRST_ANNOTATION = 1000

const CHINESE = "<</Registry(Adobe)/Ordering(GB1)/Supplement 2>>"
const SIZE = "/MediaBox[0 0 600 800]"
const LOCK = `/ID[<00><00>]/Encrypt<</Filter/Standard/V 1/R 2/P -4/O<${"00".repeat(32)}>/U<${"00".repeat(32)}>>>`
