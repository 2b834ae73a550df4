import { expect, onTestFinished, test } from "vitest"
import { page, userEvent } from "vitest/browser"
import { createTypeToFocus, focusAfterIdleClick } from "#renderer/session/composer/type-to-focus.ts"

const PAGE = `
  <nav>
    <button>文件夹</button>
    <a href="#1" aria-current="page">这段对话</a>
    <a href="#2">另一段对话</a>
  </nav>
  <div id="conversation">
    <nav><button>浏览器</button></nav>
    <p>回答</p>
    <button>复制</button>
    <button onclick="this.remove()">撤销</button>
    <div contenteditable aria-label="消息"></div>
  </div>
  <section>
    <p>论文列表</p>
    <button>编译</button>
    <button onclick="this.remove()">重试</button>
    <input aria-label="网址">
  </section>
  <div class="toast-v2"><button onclick="this.parentNode.remove()">知道了</button></div>`

function openPage() {
  document.body.innerHTML = PAGE
  const editor = document.querySelector<HTMLElement>("[contenteditable]")!
  const { recordPlace, handleKeyDown } = createTypeToFocus({
    isDialogOpen: () => false,
    conversation: () => document.querySelector<HTMLElement>("#conversation")!,
    editor: () => editor,
    focusEditor: () => editor.focus(),
    scroller: () => undefined,
    markScrollGesture() {}
  })
  const events = [["pointerdown", recordPlace] as const, ["focusin", recordPlace] as const]
  for (const [name, record] of events) document.addEventListener(name, record, true)
  document.addEventListener("keydown", handleKeyDown)
  onTestFinished(() => {
    for (const [name, record] of events) document.removeEventListener(name, record, true)
    document.removeEventListener("keydown", handleKeyDown)
    document.body.replaceChildren()
  })
  return editor
}

test.for([
  [["回答"], "a"],
  [["复制"], "a"],
  [["撤销"], "a"],
  [["撤销", "知道了"], "a"],
  [["编译", "这段对话"], "a"],
  [["另一段对话"], ""],
  [["文件夹"], ""],
  [["浏览器"], ""],
  [["论文列表"], ""],
  [["编译"], ""],
  [["重试"], ""],
  [["重试", "知道了"], ""],
  [["编译", "回答"], "a"]
] as const)("after clicks on %s, the message box gets “%s”", async ([clicked, expected]) => {
  const editor = openPage()
  for (const text of clicked) await page.getByText(text, { exact: true }).click()
  await userEvent.keyboard("a")
  expect(editor.textContent).toBe(expected)
})

test.for([
  ["回答", "消息"],
  ["复制", "消息"],
  ["引用", "消息"],
  ["全屏", "网址"],
  ["编译", ""]
])("a click on %s leaves the cursor in “%s”, where an input method can begin a word", async ([clicked, expected]) => {
  const editor = openPage()
  const conversation = document.querySelector<HTMLElement>("#conversation")!
  const opener = Object.assign(document.createElement("button"), { textContent: "全屏" })
  opener.addEventListener("click", () => document.querySelector("input")!.focus())
  const quiet = Object.assign(document.createElement("button"), { textContent: "引用" })
  quiet.addEventListener("mousedown", (event) => event.preventDefault())
  conversation.append(opener, quiet)
  conversation.tabIndex = -1
  conversation.focus()
  const handleClick = (event: MouseEvent) => focusAfterIdleClick(event, conversation, () => editor.focus())
  document.addEventListener("click", handleClick)
  onTestFinished(() => document.removeEventListener("click", handleClick))

  await page.getByText(clicked!, { exact: true }).click()
  expect(document.activeElement?.ariaLabel ?? "").toBe(expected)
})
