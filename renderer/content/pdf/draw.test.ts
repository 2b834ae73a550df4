import { expect, test } from "vitest"
import { openPdf } from "#renderer/content/pdf/document.ts"
import { drawPage } from "#renderer/content/pdf/draw.ts"
import { chinesePdf } from "#renderer/test/files/make.ts"

test("the text over a page enters the document when it is finished and marked: one after the other, its pieces would freeze the window", async () => {
  using opened = await openPdf(chinesePdf(1))
  const drawing = await drawPage(await opened.pdf.getPage(1), 400, new AbortController().signal, ["中"])
  const first = new Promise<MutationRecord[]>((resolve) =>
    new MutationObserver(resolve).observe(drawing, { childList: true, subtree: true })
  )
  const added = (await first).flatMap(({ addedNodes }) => [...addedNodes])
  const marks = added.map((node) => node instanceof Element && node.querySelector("mark")?.textContent)
  expect(new Set(marks)).toEqual(new Set(["中"]))
})
