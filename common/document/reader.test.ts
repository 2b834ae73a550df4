import { deflateSync } from "node:zlib"
import { expect, onTestFinished, test } from "vitest"
import { createReader } from "#common/document/reader.ts"

const blank = deflateSync(Buffer.alloc(300 * 2 ** 20, " "))

function pdfOf(...[first = "", ...others]: (string | Buffer)[]) {
  const objects = [`<</Type/Catalog/Pages 2 0 R${first}>>`, "<</Type/Pages/Count 1/Kids[3 0 R]>>", ...others]
  const body = objects.flatMap((content, index) => [`\n${index + 1} 0 obj\n`, content, "\nendobj"])
  return Buffer.concat(["%PDF-1.4", ...body, "\ntrailer\n<</Root 1 0 R>>\n%%EOF\n"].map((part) => Buffer.from(part)))
}

const page = (content: string) => `<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]${content}>>`
const stream = (entries: string) =>
  Buffer.concat([
    Buffer.from(`<<${entries}/Length ${blank.length}/Filter/FlateDecode>>stream\n`),
    blank,
    Buffer.from("\nendstream")
  ])

const patient = { page: 60_000, file: 60_000 }

test.for<[string, string, Buffer, { workMs: typeof patient; growthMB: number }]>([
  [
    "unpacked",
    "a page that unpacks to 300 MB",
    pdfOf("", page("/Contents 4 0 R"), stream("")),
    { workMs: patient, growthMB: 2048 }
  ],
  [
    "tooMuch",
    "metadata that needs too much memory",
    pdfOf("/Metadata 4 0 R", page(""), stream("/Type/Metadata/Subtype/XML")),
    { workMs: patient, growthMB: 150 }
  ],
  [
    "timeout",
    "metadata that takes too long",
    pdfOf("/Metadata 4 0 R", page(""), stream("/Type/Metadata/Subtype/XML")),
    { workMs: { ...patient, page: 500 }, growthMB: 2048 }
  ]
])("%s: %s", async ([flaw, , content, limits]) => {
  const reader = createReader(new URL("../../desktop/local/knowledge/parse/entry.ts", import.meta.url), limits)
  onTestFinished(reader.stop)
  await expect(reader.read({ name: "炸弹.pdf", content })).rejects.toThrow(flaw)
})
