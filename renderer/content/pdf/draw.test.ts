/*
 * Runs the drawing of PDF pages against documents built in memory: how the text layer arrives, how
 * a page with oversized data fails, and how closing ends the worker. The first two tests hold the
 * document with `using`, so it is disposed of when the test ends, while the last one calls `close`
 * itself.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import { openPdf } from "#renderer/content/pdf/document.ts"
import { drawPage } from "#renderer/content/pdf/draw.ts"
import { chinesePdf } from "#renderer/test/files/make.ts"

test("the text over a page enters the document when it is finished and marked: one after the other, its pieces would freeze the window", async () => {
  using opened = await openPdf(chinesePdf(1))
  const drawing = await drawPage(await opened.pdf.getPage(1), 400, new AbortController().signal, ["中"])
  // Only the first batch of changes counts. The text is added after drawPage has resolved, so an
  // observer attached here still sees it arrive.
  const first = new Promise<MutationRecord[]>((resolve) =>
    new MutationObserver(resolve).observe(drawing, { childList: true, subtree: true })
  )
  const added = (await first).flatMap(({ addedNodes }) => [...addedNodes])
  // Each added node must already contain its mark. A bare or unmarked piece would yield false or
  // undefined, and the set would differ.
  const marks = added.map((node) => node instanceof Element && node.querySelector("mark")?.textContent)
  expect(new Set(marks)).toEqual(new Set(["中"]))
})

test("a page that unpacks to far more than any other is reported, not drawn", async () => {
  // 300 MiB of zeros exceed the worker's allowance of 256 MiB plus 32 times the packed size, which
  // is well under 1 MiB.
  const blank = new Blob(Array<BlobPart>(300).fill(new Uint8Array(2 ** 20)))
  const packed = await new Response(blank.stream().pipeThrough(new CompressionStream("deflate"))).blob()
  const file = new Blob([
    "%PDF-1.4\n1 0 obj\n<</Type/Catalog/Pages 2 0 R>>\nendobj\n2 0 obj\n<</Type/Pages/Count 1/Kids[3 0 R]>>\nendobj\n",
    "3 0 obj\n<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>>\nendobj\n",
    `4 0 obj\n<</Length ${packed.size}/Filter/FlateDecode>>stream\n`,
    packed,
    "\nendstream\nendobj\ntrailer\n<</Root 1 0 R>>\n%%EOF\n"
  ])
  using opened = await openPdf(new Uint8Array(await file.arrayBuffer()))
  const drawing = drawPage(await opened.pdf.getPage(1), 400, new AbortController().signal)
  await expect(drawing).rejects.toThrow("too much")
})

test("closing a PDF ends its worker, even if that doesn't answer", async () => {
  onTestFinished(() => void vi.restoreAllMocks())
  const { close } = await openPdf(chinesePdf(1))
  // From here on no message reaches the worker, so it can't reply to a request to shut down.
  vi.spyOn(Worker.prototype, "postMessage").mockReturnValue()
  const terminate = vi.spyOn(Worker.prototype, "terminate")
  void close()
  await expect.poll(() => terminate.mock.calls.length, { timeout: 10_000 }).toBe(1)
})
