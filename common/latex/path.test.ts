/*
 * Checks which paths latexTransferPath normalises or refuses, and which ones latexUploadJunk
 * filters out.
 */
import { expect, test } from "vitest"
import { latexTransferPath, latexUploadJunk } from "#common/latex/path.ts"

test("paths of all systems are normalised to one form", () => {
  expect(latexTransferPath("章节\\第 1 章.tex")).toBe("章节/第 1 章.tex")
  expect(latexTransferPath("re\u0301sume\u0301.tex")).toBe("r\u00e9sum\u00e9.tex")
})

// The last path is one character over the limit. "aux.tex" and "图./a.png" pass latexPath and fail
// only as names on Windows.
test.each([
  "",
  "/x.tex",
  "../x.tex",
  "a\\..\\x",
  "./x",
  "a//b",
  "a/",
  "C:\\x",
  "a?.tex",
  "a\nb",
  "\ud835",
  "aux.tex",
  "图./a.png",
  "x".repeat(501)
])("%j is no path of a project", (path) => expect(latexTransferPath(path)).toBeUndefined())

test("a file is junk if any of its folders is", () => {
  const junk = ["图/.DS_Store", "THUMBS.DB", "图/._a.png", "~$论文.docx", "__MACOSX/a.tex", "a\\.git\\config"]
  // Near misses: ".git" must be the whole name, and "._" counts only at its beginning.
  const ordinary = [".gitignore", "a._b.tex", "my-desktop.ini.tex"]
  expect([...junk, ...ordinary].filter(latexUploadJunk)).toEqual(junk)
})
