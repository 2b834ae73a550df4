/*
 * Checks how paths are split, shortened and made relative, with both kinds of separator.
 */
import { expect, test } from "vitest"
import { getDirectory, getFilename, getFilenameTruncated, relativeTo } from "#renderer/kit/path.ts"

test.for([
  ["/论文/章节/方法.tex", "/论文/章节/", "方法.tex"],
  ["D:\\论文\\章节\\", "D:\\论文\\", "章节"],
  ["方法.tex", "", "方法.tex"],
  ["/方法.tex", "/", "方法.tex"],
  [undefined, "", ""]
])("%s is %s and %s", ([path, directory, name]) => {
  expect([getDirectory(path), getFilename(path)]).toEqual([directory, name])
})

// "1234567.tex" has 11 characters; the extension takes four and the ellipsis one, which leaves
// five. An extension too long to keep is cut like the rest. "𠮷" counts once, though it is two
// UTF-16 units.
test.for([
  ["a/123456.tex", "123456.tex"],
  ["a/1234567.tex", "12345….tex"],
  [".gitignore-old", ".gitignor…"],
  ["a.verylongextension", "a.verylon…"],
  ["论文初稿𠮷田修改.tex", "论文初稿𠮷….tex"]
])("%s in ten characters is %s", ([path, short]) => {
  expect(getFilenameTruncated(path, 10)).toBe(short)
})

// "/论文集" merely begins with the same characters as "/论文", so it lies outside.
test.for([
  ["/论文", "/论文/章节/方法.tex", "章节/方法.tex"],
  ["D:\\论文\\", "D:\\论文\\方法.tex", "方法.tex"],
  ["/论文", "/论文集/方法.tex", "/论文集/方法.tex"],
  ["/论文", "/论文", "/论文"],
  [undefined, "/论文", "/论文"]
] as const)("from %s, %s is %s", ([directory, path, relative]) => {
  expect(relativeTo(directory, path)).toBe(relative)
})
