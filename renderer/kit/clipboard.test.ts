import { expect, onTestFinished, test, vi } from "vitest"
import { page } from "vitest/browser"
import { writeClipboard } from "#renderer/kit/clipboard.ts"

test("a button copies its own text while a text is selected that copies itself, and the selection stays", async () => {
  document.body.innerHTML = `<div contenteditable>初稿</div><button>复制</button>`
  const [editor, button] = document.querySelectorAll<HTMLElement>("div, button")
  const write = vi.spyOn(DataTransfer.prototype, "setData")
  onTestFinished(() => write.mockRestore())
  editor!.addEventListener("copy", ({ clipboardData }) => clipboardData!.setData("text/plain", "初稿"))
  button!.addEventListener("mousedown", (event) => event.preventDefault())
  const results: Promise<boolean>[] = []
  button!.addEventListener("click", () => results.push(writeClipboard("回答", "<b>回答</b>")))

  editor!.focus()
  getSelection()!.selectAllChildren(editor!)
  await page.getByRole("button").click()
  expect(await Promise.all(results)).toEqual([true])
  expect(write.mock.calls).toEqual([
    ["text/plain", "回答"],
    ["text/html", "<b>回答</b>"]
  ])
  expect([document.activeElement, getSelection()!.toString()]).toEqual([editor, "初稿"])
})
