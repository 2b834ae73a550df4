import { expect, onTestFinished, test } from "vitest"
import { cdp } from "vitest/browser"
import { createWidget } from "#renderer/terminal/view/widget.ts"
import { inputMethod } from "#renderer/test/pointer.ts"

function openTerminal() {
  const container = document.createElement("div")
  document.body.append(container)
  const listening = new AbortController()
  const { terminal } = createWidget({
    container,
    signal: listening.signal,
    fontFamily: "monospace",
    size: { cols: 80, rows: 24 },
    inputLabel: "终端输入",
    isShortcut: () => false,
    openLink() {}
  })
  onTestFinished(() => {
    listening.abort()
    terminal.dispose()
    container.remove()
  })
  let sent = ""
  terminal.onData((data) => (sent += data))
  terminal.focus()
  return () => sent
}

/** An input method may write another character than the one on the key. */
async function press(key: string, code: string, keyCode: number, text = key) {
  const details = { key, code, windowsVirtualKeyCode: keyCode }
  await cdp().send("Input.dispatchKeyEvent", { type: "keyDown", ...details, text })
  await cdp().send("Input.dispatchKeyEvent", { type: "keyUp", ...details })
}

test("the terminal gets the punctuation that an input method writes", async () => {
  const sent = openTerminal()
  await press(",", "Comma", 188, "，")
  await press("\\", "Backslash", 220, "、")
  await press("a", "KeyA", 65)
  const shift = { key: "Shift", code: "ShiftLeft", windowsVirtualKeyCode: 16 }
  await cdp().send("Input.dispatchKeyEvent", { type: "rawKeyDown", ...shift })
  await inputMethod.commit("——")
  await cdp().send("Input.dispatchKeyEvent", { type: "keyUp", ...shift })
  await expect.poll(sent).toBe("，、a——")
})

test("a key that follows a composed word at once doesn't overtake it", async () => {
  const sent = openTerminal()
  for (let word = 0; word < 10; word++) {
    await inputMethod.compose("한")
    await Promise.all([inputMethod.commit("한"), press(".", "Period", 190)])
  }
  await expect.poll(sent).toBe("한.".repeat(10))
})

test("text that an input method writes without composing it arrives once, as on Windows and macOS", async () => {
  const sent = openTerminal()
  const details = { key: "Process", code: "Minus", windowsVirtualKeyCode: 229 }
  for (const expected of ["——a", "——a——a", "——a——a——a"]) {
    const keyDown = cdp().send("Input.dispatchKeyEvent", { type: "rawKeyDown", ...details })
    await Promise.all([keyDown, inputMethod.commit("——")])
    await cdp().send("Input.dispatchKeyEvent", { type: "keyUp", ...details })
    await press("a", "KeyA", 65)
    await expect.poll(sent).toBe(expected)
  }
})
