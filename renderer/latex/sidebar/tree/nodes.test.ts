/*
 * Checks how flat paths are filtered, nested and sorted, by comparing short text outlines instead
 * of whole node objects.
 */
import { expect, test } from "vitest"
import { type FileNode, latexFileTree, matchingRows } from "#renderer/latex/sidebar/tree/nodes.ts"

/**
 * A folder is written as its name with its children in parentheses, so an empty one ends in `()`.
 * Files are followed by their `meta`, here the `*` of the main file.
 */
const outline = (nodes: readonly FileNode[]): string =>
  nodes.map(({ label, children, meta }) => label + (children ? `(${outline(children)})` : meta || "")).join(" ")

test.for([
  [
    "folders come first, whichever separator is used",
    ["b.tex", "a/c.tex", "a\\b.tex", "a/"],
    "",
    "a(b.tex c.tex) b.tex"
  ],
  [
    "numbers are sorted by value, and case is ignored",
    ["图10.png", "B.tex", "图2.png", "a.tex"],
    "",
    "图2.png 图10.png a.tex B.tex"
  ],
  [
    "Chinese numbers are sorted by value, but not within words",
    [..."第十二章 第一百零三章 第三章 第2章 第一章 第十章 第二十章".split(" "), "百科.tex", "安全.tex"],
    "",
    "安全.tex 百科.tex 第一章 第2章 第三章 第十章 第十二章 第二十章 第一百零三章"
  ],
  ["empty and repeated rows are ignored", ["", "//", "main.tex", "main.tex", "空/"], "", "空() main.tex*"],
  [
    "a filter keeps the folders of a match",
    ["main.tex", "ch/1/Intro.tex", "ch/a.png"],
    " TEX",
    "ch(1(Intro.tex)) main.tex*"
  ]
] as const)("%s", ([, paths, query, expected]) => {
  // A trailing slash makes a row a folder. `//` is thus a folder without any name, which must add
  // nothing to the tree.
  const rows = paths.map((path) => (path.endsWith("/") ? { path, directory: true as const } : { path }))
  expect(outline(latexFileTree(matchingRows(rows, query), "main.tex", "*").roots)).toBe(expected)
})
