import { deflateSync } from "node:zlib"
import { expect, onTestFinished, test } from "vitest"
import { createReader } from "#common/document/reader.ts"

test("reading fails if a file takes too long or unpacks to too much memory", async () => {
  const blank = deflateSync(Buffer.alloc(300 * 2 ** 20, " "))
  const page = "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>>"
  const objects = ["<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 1/Kids[3 0 R]>>", page]
  const body = objects.map((content, index) => `${index + 1} 0 obj\n${content}\nendobj\n`).join("")
  const large = Buffer.concat([
    Buffer.from(`%PDF-1.4\n${body}4 0 obj\n<</Length ${blank.length}/Filter/FlateDecode>>stream\n`),
    blank,
    Buffer.from("\nendstream\nendobj\ntrailer\n<</Root 1 0 R>>\n%%EOF\n")
  ])

  const program = new URL("../../desktop/local/knowledge/parse/entry.ts", import.meta.url)
  const readWithin = (limits: { timeMs: number; growthMB: number }, name: string, content: Uint8Array) => {
    const reader = createReader(program, limits)
    onTestFinished(reader.stop)
    return reader.read({ name, content })
  }
  await expect(readWithin({ timeMs: 60_000, growthMB: 150 }, "炸弹.pdf", large)).rejects.toThrow("tooMuch")
  await expect(readWithin({ timeMs: 1, growthMB: 150 }, "慢.txt", Buffer.from("熵"))).rejects.toThrow("timeout")
})
