/*
 * Checks what a copied or dragged selection puts on the clipboard, as markup and as plain text.
 * Each test builds a page from markup, selects between two pieces of text, and sends a synthetic
 * event that bubbles to the document's listeners. The result is read from the event's own data
 * object, so the system clipboard isn't involved. The tests share one document and one selection,
 * so each page is removed when its test ends.
 */
import { expect, onTestFinished, test } from "vitest"
import { copyWithoutTheme } from "#renderer/content/copy.ts"

// Registered once for all tests, as the listeners sit on the document and outlive the pages.
copyWithoutTheme(document)

/** Selects from the start of one text to the end of another. */
function select(markup: string, from: string, to: string) {
  const page = document.createElement("main")
  // Stands in for a theme: these inherited styles must not turn up in any expected markup.
  page.style.cssText = "color: #eee; background: #111; font-family: serif"
  // Unlike `innerHTML`, this also attaches the shadow roots declared by templates, which the diff
  // sample needs.
  page.setHTMLUnsafe(markup)
  document.body.append(page)
  onTestFinished(() => page.remove())
  const find = (text: string) => {
    const walker = document.createTreeWalker(page, NodeFilter.SHOW_TEXT)
    while (walker.nextNode()) if (walker.currentNode.textContent?.includes(text)) return walker.currentNode as Text
    throw new Error(`There is no ${text}`)
  }
  const start = find(from)
  const end = find(to)
  // The anchor is the end and the focus is the start, so the selection runs backward. Later tests
  // rely on this when they read `anchorNode` to get the end's text node.
  getSelection()!.setBaseAndExtent(end, end.data.indexOf(to) + to.length, start, start.data.indexOf(from))
  return start
}

function copy(start: Text) {
  const clipboardData = new DataTransfer()
  // Without bubbling, the event would not reach the listener on the document. What is copied
  // depends on the selection, not on the element that receives the event.
  start.parentElement!.dispatchEvent(new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true }))
  return [clipboardData.getData("text/html"), clipboardData.getData("text/plain")]
}

const list = `<h2 style="color: red">方法</h2><div><ol start="3"><li>一<li><b>二</b></ol></div><p><em lang="zh">强调</em>文字</p>`
const tasks = "<ul><li><span class=task-done></span>甲<li><span class=task-open></span>乙</ul>"
const table = "<table><tr><th>量<th align=right>值<tr><td>甲<td align=right>0.8<tr><td>乙<td></table>"
const code = `<pre><code><span style="display: block">a = [<i style="color: red">1</i>]\n  b\n</span><span>c</span></code></pre>`
/**
 * The lines are in a shadow root, which a plain range can't enter from outside, and the style
 * element must not be copied with them.
 */
const diff =
  "<template shadowrootmode=open><style>*{}</style><pre><code><div>甲</div><div>乙</div></code></pre></template>"
const message = `<div style="white-space: pre-wrap">第一段：\n  引文\n\n第二段</div>`

// A selection within one item or cell loses its list or table: 0.8 is copied bare, while a
// selection from 甲 to 乙 across two rows brings the table along.
test.for([
  [
    list,
    "方法",
    "文字",
    '<h2>方法</h2><ol start="3"><li>一</li><li><b>二</b></li></ol><p><strong>强调</strong>文字</p>'
  ],
  [list, "强调", "文", "<strong>强调</strong>文"],
  [tasks, "甲", "乙", "<ul><li>☑ 甲</li><li>☐ 乙</li></ul>"],
  [tasks, "甲", "甲", "甲"],
  [
    table,
    "甲",
    "乙",
    /^<table border="1".*><tbody><tr><td>甲<\/td><td align="right">0.8<\/td><\/tr><tr><td>乙<.*table>$/
  ],
  [table, "0.", "8", "0.8"],
  [code, "[", "c", "<pre>[1]\n  b\nc</pre>"],
  [code, "[", "1", "<code>[1</code>"],
  [`<p>前</p><div>${diff}</div><p>后</p>`, "前", "后", "<p>前</p><pre>甲\n乙</pre><p>后</p>"],
  [message, "第一段", "第二段", "第一段：<br>&nbsp; 引文<br><br>第二段"],
  ['甲<img src="data:," alt="图">乙', "甲", "乙", "甲图乙"],
  ["<p>Urban Climate is</p>", " Cli", "mate ", "&nbsp;Climate&nbsp;"],
  [`甲<button style="user-select: none">键</button><i hidden>隐</i><a href="/x">乙</a>`, "甲", "乙", "甲乙"],
  ["甲<details><summary>乙</summary>隐</details>丙", "甲", "丙", "甲<div>乙</div>丙"],
  [
    `<a href="https://a.org/">甲</a><span style="position: absolute">乙</span>`,
    "甲",
    "乙",
    '<a href="https://a.org/">甲</a>乙'
  ]
] as const)("of %s, the part from %s to %s is copied as %s", ([markup, from, to, expected]) => {
  const [html = "", text = ""] = copy(select(markup, from, to))
  if (typeof expected === "string") expect(html).toBe(expected)
  else expect(html).toMatch(expected)
  // The check boxes of a list are only in the markup.
  const lettersOf = (content: string) => content.replace(/[\s☐☑]/g, "")
  // White space is left out of the comparison, since block and cell borders become line breaks or
  // tabs in the plain text only.
  expect(lettersOf(text)).toBe(lettersOf(new DOMParser().parseFromString(html, "text/html").body.textContent))
})

test.for([
  "<ul><li><span class=task-open></span>乙</ul>",
  "<table><tr><td>乙</table>",
  "<div><span data-formula><span>乙</span><annotation>b</annotation></span></div>"
])("a selection up to the start of %s contains nothing of it", (next) => {
  const start = select(`<p>甲</p>${next}`, "甲", "乙")
  const { anchorNode } = getSelection()!
  // Replaces the selection with a forward one that ends at offset 0 of 乙: it touches the next
  // block but includes none of its characters.
  getSelection()!.setBaseAndExtent(start, 0, anchorNode!, 0)
  expect(copy(start)).toEqual(["<p>甲</p>", "甲"])
})

test("a selection that begins or ends inside a diff contains only the selected part of it", () => {
  const before = select(`<p>前</p><div>${diff}</div><p>后</p>`, "前", "后")
  const after = getSelection()!.anchorNode!
  const host = before.parentElement!.nextElementSibling!
  const [first, second] = Array.from(host.shadowRoot!.querySelectorAll("div"), (line) => line.firstChild!)
  getSelection()!.setBaseAndExtent(before, 0, first!, 1)
  expect(copy(before)).toEqual(["<p>前</p><div><code>甲</code></div>", "前\n\n甲"])
  // Now the range begins at offset 0 of the second line inside the shadow root and ends behind 后,
  // so neither 前 nor the first line may appear.
  getSelection()!.setBaseAndExtent(after, 1, second!, 0)
  expect(copy(before)).toEqual(["<div><code>乙</code></div><p>后</p>", "乙\n\n后"])
})

test("a copied formula is its source, and the selection stays as it was", () => {
  const formula = "<span data-formula><math><mi>b</mi><annotation>\\frac{a}{b}</annotation></math></span>"
  const start = select(`<h3>解</h3><p>令 ${formula} 为</p><p>正</p>`, "解", "正")
  expect(copy(start)).toEqual(["<h3>解</h3><p>令 $\\frac{a}{b}$ 为</p><p>正</p>", "解\n\n令 $\\frac{a}{b}$ 为\n\n正"])
  // Reading the plain text puts the copy into the page for a moment, which must not move the
  // user's selection or turn it around.
  const { anchorNode, focusNode, direction } = getSelection()!
  expect([anchorNode?.textContent, focusNode?.textContent, direction]).toEqual(["正", "解", "backward"])
})

test("text that is dragged into another program has no colors either", () => {
  const dataTransfer = new DataTransfer()
  const start = select("<p>甲<b>乙</b></p>", "甲", "乙")
  // Dispatched on the text node itself, because an element as the target would mean that the
  // element is dragged, not the selection.
  start.dispatchEvent(new DragEvent("dragstart", { dataTransfer, bubbles: true }))
  expect(dataTransfer.getData("text/html")).toBe("甲<b>乙</b>")
})
