/*
 * Builds a document tree from small node helpers and compares the complete Markdown with one
 * expected string, so a changed blank line, indent or escape fails as well as lost text.
 */
import { expect, test } from "vitest"
import { documentMarkdown } from "#desktop/cloud/review/manuscript/markdown.ts"

const text = (value: string) => ({ type: "text", text: value })
const node = (type: string, content: object[], attrs: object = {}) => ({ type, attrs, content })
const paragraph = (value: string) => node("paragraph", [text(value)])
const cell = (value: string) => node("table_cell", [paragraph(value)])

test("keeps the order and text of a document, including blocks of unknown types", () => {
  // `figure` and `callout` have no case in `block`, so they show that only their children are
  // written. The empty paragraph at the end must not leave blank lines behind.
  const tree = node("doc", [
    node("heading", [text("方法")], { level: 2 }),
    node("paragraph", [text("设 "), node("math_inline", [], { latex: "x^2" }), text(" 为正。")]),
    node("bulletList", [node("list_item", [paragraph("甲"), paragraph("乙")]), node("list_item", [paragraph("丙")])]),
    node("figure", [
      node("image_block", [], { src: "https://a.test/b.png", alt: "图" }),
      node("caption", [text("图 1")])
    ]),
    node("table", [node("table_row", [cell("组"), cell("n|N")]), node("table_row", [cell("对照"), cell("30")])]),
    node("callout", [node("inner", [paragraph("注意")])]),
    node("paragraph", [])
  ])
  expect(documentMarkdown(tree)).toBe(`### 方法

设 $x^2$ 为正。

- 甲

   乙
- 丙

![图](https://a.test/b.png)

图 1

| 组 | n\\|N |
| --- | --- |
| 对照 | 30 |

注意`)
  expect(documentMarkdown({ slides: [] })).toBe("")
})
