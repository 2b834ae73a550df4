/*
 * Checks in a real page what a copy or a drag puts on the clipboard, as markup and as plain text.
 * Each test builds a page with its own colors and font, selects a part of it and dispatches an
 * event made by hand, whose data the listeners fill in. The expected markup shows that structure
 * survives and the theme does not.
 */
import { expect, onTestFinished, test } from "vitest"
import { copyWithoutTheme } from "#renderer/review/markdown/copy.ts"

// Registered once for all tests, as the listeners sit on the document and the pages come and go
// below it.
copyWithoutTheme(document)

/** Selects from the start of one text to the end of another. */
function select(markup: string, from: string, to: string) {
  const page = document.createElement("main")
  page.style.cssText = "color: #eee; background: #111; font-family: serif"
  // Unlike `innerHTML`, this turns a template with `shadowrootmode` into a shadow root, which the
  // diff needs.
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
  // The anchor is the end, so the selection runs backwards. In "Urban Climate is", " Cli" starts
  // at 5 and "mate " ends at 9 + 5 = 14, which selects " Climate " with both spaces.
  getSelection()!.setBaseAndExtent(end, end.data.indexOf(to) + to.length, start, start.data.indexOf(from))
  return start
}

/**
 * Dispatching is synchronous, so the data can be read right after it. The event has to bubble to
 * reach the listener on the document.
 */
function copy(start: Text) {
  const clipboardData = new DataTransfer()
  start.parentElement!.dispatchEvent(new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true }))
  return [clipboardData.getData("text/html"), clipboardData.getData("text/plain")]
}

const list = `<h2 style="color: red">方法</h2><div><ol start="3"><li>一<li><b>二</b></ol></div><p><em lang="zh">强调</em>文字</p>`
const table = "<table><tr><th>量<th align=right>值<tr><td>甲<td align=right>0.8<tr><td>乙<td></table>"
const code = `<pre><code><span style="display: block">a = [<i style="color: red">1</i>]\n  b\n</span><span>c</span></code></pre>`
const diff =
  "<template shadowrootmode=open><style>*{}</style><pre><code><div>甲</div><div>乙</div></code></pre></template>"
const message = `<div style="white-space: pre-wrap">第一段：\n  引文\n\n第二段</div>`

test.for([
  [
    list,
    "方法",
    "文字",
    '<h2>方法</h2><ol start="3"><li>一</li><li><b>二</b></li></ol><p><strong>强调</strong>文字</p>'
  ],
  [list, "强调", "文", "<strong>强调</strong>文"],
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
  [
    `<a href="https://a.org/">甲</a><span style="position: absolute">乙</span>`,
    "甲",
    "乙",
    '<a href="https://a.org/">甲</a>乙'
  ]
] as const)("of %s, the part from %s to %s is copied as %s", ([markup, from, to, expected]) => {
  const start = select(markup, from, to)
  // Read before the copy, since copying may select something else for a moment.
  const plainText = String(getSelection())
  const [html, text] = copy(start)
  // The table's expectation is a pattern, as its tag also carries a style that isn't spelled out
  // there.
  if (typeof expected === "string") expect(html).toBe(expected)
  else expect(html).toMatch(expected)
  expect(text).toBe(plainText)
})

test("a copied formula is its source, and the selection stays as it was", () => {
  const formula = "<span data-formula><math><mi>b</mi><annotation>\\frac{a}{b}</annotation></math></span>"
  const start = select(`<h3>解</h3><p>令 ${formula} 为</p><p>正</p>`, "解", "正")
  expect(copy(start)).toEqual(["<h3>解</h3><p>令 $\\frac{a}{b}$ 为</p><p>正</p>", "解\n令 $\\frac{a}{b}$ 为\n\n正"])
  // The formula makes the copy select a temporary element to get its plain text. Anchor, focus and
  // direction show that the user's selection was put back, backward as it was.
  const { anchorNode, focusNode, direction } = getSelection()!
  expect([anchorNode?.textContent, focusNode?.textContent, direction]).toEqual(["正", "解", "backward"])
})

test("text that is dragged into another program has no colors either", () => {
  const dataTransfer = new DataTransfer()
  const start = select("<p>甲<b>乙</b></p>", "甲", "乙")
  // The target is the text node itself: a drag whose target is an element is left alone.
  start.dispatchEvent(new DragEvent("dragstart", { dataTransfer, bubbles: true }))
  // The selection lies within one paragraph, so only the paragraph's content is copied, without
  // its tag.
  expect(dataTransfer.getData("text/html")).toBe("甲<b>乙</b>")
})
