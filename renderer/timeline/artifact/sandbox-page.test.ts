/*
 * Checks the path from a file name and a tool's output to a preview: the kind, the content, its
 * decoding and the wrapped page.
 */
import { expect, test } from "vitest"
import { getArtifactKind } from "#renderer/timeline/artifact/kind.ts"
import { inlineFileContent, textOfContent } from "#renderer/timeline/artifact/read-content.ts"
import { withArtifactScroll, wrapHtmlWithViewport } from "#renderer/timeline/artifact/sandbox-page.ts"

// The cases reach different insertion points: an existing head, `<header>`, which must not pass
// for a head, a viewport tag of the page's own, and bare text. "$&" and "$1" would change if they
// were expanded as replacement patterns.
test.each([
  '<!DOCTYPE html><html><head lang="zh"></HEAD ><body>价格 $& $1',
  '<!doctype html><html lang="zh"><header>价格 $& $1</header>',
  '<!doctype html><meta name="viewport"><p>价格 $& $1',
  "价格 $& $1"
])(
  "the wrapped page %s keeps its text and standards mode, and has one viewport tag and the script in its head",
  (html) => {
    const page = new DOMParser().parseFromString(withArtifactScroll(wrapHtmlWithViewport(html)), "text/html")
    expect([page.compatMode, page.body.textContent]).toEqual(["CSS1Compat", "价格 $& $1"])
    // Two means one viewport tag and one script.
    expect(page.querySelectorAll('head > meta[name="viewport"], head > script')).toHaveLength(2)
  }
)

// Only the last path segment counts, so "a.html/数据" has no kind.
test.each([
  ["C:\\图\\Report.HTML", "html"],
  ["图.svg", "svg"],
  ["答辩.pptx", "presentation"],
  ["a/README", "document"],
  [".gitignore", "document"],
  ["a.html/数据", undefined],
  ["data.dta", undefined]
])("%s is previewed as %s", (path, kind) => expect(getArtifactKind(path)).toBe(kind))

test("the text output of a tool is not taken for the content of a binary file", () => {
  // Without cached content, the remark gives undefined.
  expect(inlineFileContent("稿.docx", "The file was handed over")).toBeUndefined()
  expect(inlineFileContent("表.csv", "甲,乙")).toEqual({ type: "text", content: "甲,乙" })
  expect(inlineFileContent("稿.pdf", "data:application/pdf;base64,QQ==")).toMatchObject({
    type: "binary",
    content: "QQ=="
  })
})

test("a page in an old Chinese encoding is decoded", () => {
  // The MIME type names no charset. A decoding error would show up as an empty string, because
  // `textOfContent` catches it.
  const file = { type: "binary", encoding: "base64", mimeType: "text/html", content: "PHA+1tDOxDwvcD4=" } as const
  expect(textOfContent(file)).toBe("<p>中文</p>")
})
