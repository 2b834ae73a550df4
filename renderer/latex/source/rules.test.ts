import { expect, test } from "vitest"
import { latexRenameIssue } from "#renderer/latex/source/actions/extension.ts"
import { latexFile, latexTrash } from "#renderer/latex/source/file/record.ts"
import { latexErrorDetails } from "#renderer/latex/source/recovery.tsx"
import { firstFile } from "#renderer/latex/source/refresh.ts"
import { differingLines } from "#renderer/latex/source/save/difference.ts"

test.for<[unknown, object | undefined]>([
  [
    { id: "1", content: "", version: 1 },
    { kind: "text", id: "1", content: "", version: 1 }
  ],
  [{ content: "正文", version: 0 }, undefined],
  [{ content: "", version: 1, is_directory: true }, undefined],
  [[], undefined],
  [
    { storage_url: "https://a.example/图.png", mime_type: "IMAGE/PNG", version: 1.5 },
    { image: true, version: 0 }
  ],
  [
    { storage_url: "http://127.0.0.1:9/a.svg", mime_type: "image/svg+xml" },
    { kind: "asset", image: false }
  ],
  [{ storage_url: "http://127.0.0.1.example/a.png" }, undefined],
  [{ storage_url: "https://me@a.example/a.png" }, undefined],
  [{ storage_url: "javascript:1", content: "", version: 1 }, undefined]
])("reading the file record %j", ([entry, expected]) => {
  expect(latexFile(entry)).toEqual(expected && expect.objectContaining(expected))
})

test.for([
  ["a.tex", "b.BIB", false, undefined],
  ["a.tex", "a.pdf", false, "textExtension"],
  ["章/说明", "章/说明.tex", false, undefined],
  ["a.bst", "b.bst", false, undefined],
  ["fig.PNG", "图/img.png", true, undefined],
  ["fig.png", "img.jpg", true, "assetExtension"],
  ["v1.0/.png", "plain", true, undefined],
  ["fig/.png", "a.png", true, "assetExtension"]
] as const)("renaming %s to %s", ([from, to, isAsset, issue]) => {
  expect(latexRenameIssue(from, to, isAsset)).toBe(issue)
})

test.for([
  [["a.tex", "main.tex", "论文.tex"], ["gone.tex", "论文.tex"], "论文.tex"],
  [["a.tex", "main.tex", "ch/"], ["ch"], "main.tex"],
  [["A.TEX", "b.tex", "c.tex"], [], "b.tex"],
  [["refs.bib"], [], undefined]
] as const)("of %j with the preference %j, the file to open first is %s", ([paths, preferred, first]) => {
  const row = (path: string) => ({ id: path, name: path, path: path.replace("/", "") })
  const files = paths.map((path) => ({ ...row(path), ...(path.endsWith("/") && { directory: true as const }) }))
  expect(firstFile(files, preferred)).toBe(first)
})

test("malformed rows of the trash are skipped", () => {
  const files = [{ id: "1", path: "a.tex", purge_at: null }, { id: 2, path: "b.tex" }, null]
  expect([latexTrash({ files }), latexTrash(files)]).toEqual([[{ id: "1", path: "a.tex", expires: "" }], undefined])
})

test("a conflict is shown as whole lines", () => {
  const lines = differingLines("一\n甲的方法\n三", "一\n甲的新方法\n补充的方法\n三")
  expect(lines).toEqual({ first: 2, stored: "甲的方法", local: "甲的新方法\n补充的方法" })
})

test("the logged failure contains neither its message nor a token", () => {
  const frame = "    at open (app://page/main.js?token=secret#x:1:2)"
  const error = Object.assign(new Error(), { name: "My paper", stack: `Error: 正文\n${`${frame}\n`.repeat(20)}` })
  const stack = Array(12).fill("    at open (app://page/main.js)").join("\n")
  expect(latexErrorDetails("file", error)).toEqual({ stage: "file", name: "Error", stack })
})
