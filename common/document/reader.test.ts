import { deflateSync } from "node:zlib"
import { expect, onTestFinished, test } from "vitest"
import type { DocumentFormat } from "#common/document/format.ts"
import { createReader } from "#common/document/reader.ts"
import { containerOf } from "#test/office.ts"
import { pdfOf as paperOf } from "#test/pdf.ts"
import { zipOf } from "#test/zip.ts"

/** Returns the stream that is object 3 of `pdfOf`. */
function streamOf(content: string, megabytes: number, entries = "") {
  const packed = deflateSync(Buffer.alloc(megabytes * 2 ** 20, content))
  const start = `<<${entries}/Length ${packed.length}/Filter/FlateDecode>>stream\n`
  return Buffer.concat([Buffer.from(start), packed, Buffer.from("\nendstream")])
}

function pdfOf(stream: Buffer, { catalog = "", page = "", pageCount = 1 }) {
  const pages = Array.from({ length: pageCount }, () => `<</Type/Page/Parent 2 0 R${page}>>`)
  const kids = pages.map((_, index) => `${index + 4} 0 R`).join(" ")
  const objects = [
    `<</Type/Catalog/Pages 2 0 R${catalog}>>`,
    `<</Type/Pages/MediaBox[0 0 9 9]/Count ${pageCount}/Kids[${kids}]>>`,
    stream,
    ...pages
  ]
  const body = objects.flatMap((content, index) => [`\n${index + 1} 0 obj\n`, content, "\nendobj"])
  return Buffer.concat(["%PDF-1.4", ...body, "\ntrailer\n<</Root 1 0 R>>\n%%EOF\n"].map((part) => Buffer.from(part)))
}

const content = { page: "/Contents 3 0 R" }
const metadata = pdfOf(streamOf(" ", 300, "/Type/Metadata/Subtype/XML"), { catalog: "/Metadata 3 0 R" })
const patient = { page: 60_000, pdf: 60_000, file: 60_000 }

const program = new URL("../../desktop/local/knowledge/parse/entry.ts", import.meta.url)

/** Word, PowerPoint and Excel encrypt all formats in the same way. */
const office = {
  damaged: () => zipOf({ "a.xml": "正文" }),
  locked: () => containerOf({ EncryptedPackage: new Uint8Array(9) }),
  unpacked: () => zipOf({ "a.xml": new Uint8Array(300 * 2 ** 20) })
}
const badFiles: Record<
  DocumentFormat,
  { name: string } & Record<keyof typeof office, () => Uint8Array | Promise<Uint8Array>>
> = {
  pdf: {
    name: "论文.pdf",
    damaged: () => Buffer.from("%PDF-1.4 正文"),
    locked: () => paperOf([["绝密"]], { encrypted: true }),
    unpacked: () => pdfOf(streamOf(" ", 300), content)
  },
  word: { name: "稿.docx", ...office },
  slides: { name: "答辩.pptx", ...office },
  sheets: { name: "数据.xlsx", ...office }
}

test.for(Object.values(badFiles))("$name: the reason is told if it is damaged, locked or oversized", async (file) => {
  const reader = createReader(program)
  onTestFinished(reader.stop)
  for (const flaw of ["damaged", "locked", "unpacked"] as const)
    await expect(reader.read({ name: file.name, content: await file[flaw]() })).rejects.toMatchObject({ flaw })
})

test.for<[string, string, Buffer, { workMs?: Partial<typeof patient>; growthMB?: number }]>([
  ["scan", "pages that share a large background", pdfOf(streamOf(" ", 10), { ...content, pageCount: 9 }), {}],
  ["tooMuch", "metadata that needs too much memory", metadata, { growthMB: 150 }],
  ["timeout", "metadata that takes too long", metadata, { workMs: { page: 500 } }],
  [
    "timeout",
    "pages that take too long together",
    pdfOf(streamOf(" ", 20), { ...content, pageCount: 99 }),
    { workMs: { pdf: 1000 } }
  ]
])("%s: %s", async ([flaw, , file, { workMs, growthMB = 2048 }]) => {
  const reader = createReader(program, { workMs: { ...patient, ...workMs }, growthMB })
  onTestFinished(reader.stop)
  await expect(reader.read({ name: "炸弹.pdf", content: file })).rejects.toThrow(flaw)
})
