/*
 * Runs one multipart body, encoded by the platform's own `FormData`, through `readForm` in chunks
 * from a single byte up to the whole body. Fields and files must come out the same at each size,
 * and a truncated body must be rejected.
 */
import { buffer } from "node:stream/consumers"
import { expect, test } from "vitest"
import { readForm } from "#desktop/local/http/form.ts"

test.for([1, 7, 64, 10_000])("a form that arrives in pieces of %i bytes is read correctly", async (length) => {
  const form = new FormData()
  // Holds a blank line like the one that ends a head, and beginnings of the delimiter. Its last
  // bytes run straight into the real delimiter.
  const content = Buffer.from("图\r\n--\r\n\r\n--Form\r\n\r")
  form.set("title", "论文\r\n二")
  form.set("file", new File([content], '“引”".zip'))
  form.set("empty", new File([], "空"))
  const request = new Response(form)
  const body = Buffer.from(await request.bytes())
  async function* pieces(end?: number) {
    for (let at = 0; at < body.length; at += length) yield body.subarray(0, end).subarray(at, at + length)
  }
  const store = async (name: string, bytes: AsyncIterable<Buffer>) => [name, (await buffer(bytes)).toString()]
  const type = request.headers.get("content-type") ?? ""
  const { fields, files } = await readForm(pieces(), type, store)
  expect([...fields]).toEqual([["title", "论文\r\n二"]])
  expect(files).toEqual([
    ['“引”".zip', content.toString()],
    ["空", ""]
  ])
  await expect(readForm(pieces(-60), type, store)).rejects.toThrow("Invalid form")
})
