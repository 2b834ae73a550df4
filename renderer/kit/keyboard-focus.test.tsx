/*
 * Mounts one page whose controls remove, replace, disable or blur themselves, and checks where
 * `keepKeyboardFocus` leaves the focus. The first table presses buttons with Enter and names the
 * button that should have the focus afterwards. The second lists the cases in which the focus must
 * stay on the body. Both need real key and pointer events, because the code under test remembers
 * which of the two came last.
 */
import { createSignal, For, Show } from "solid-js"
import { Portal } from "solid-js/web"
import { beforeEach, expect, test } from "vitest"
import { page, userEvent } from "vitest/browser"
import { keepKeyboardFocus } from "#renderer/kit/keyboard-focus.ts"
import { mount } from "#renderer/test/platform.tsx"

const button = (name: string) => page.getByRole("button", { name, exact: true })

beforeEach(() =>
  mount(() => {
    const [rows, setRows] = createSignal(["一", "二", "三"])
    const [playing, setPlaying] = createSignal(false)
    const [saving, setSaving] = createSignal(false)
    const [isOpen, setOpen] = createSignal(true)
    const [isAsking, setAsking] = createSignal(false)
    // The 400 ms outlast the 150 ms before the first attempt to restore the focus, so that attempt
    // meets a button that is still disabled and has to be repeated.
    const save = () => (setSaving(true), void setTimeout(() => setSaving(false), 400))
    return (
      <div ref={keepKeyboardFocus}>
        <button>开头</button>
        <main>
          <Show when={isOpen()} fallback={<button>另一页</button>}>
            <div>
              <ul>
                <For each={rows()}>
                  {(row) => (
                    <li>
                      {row}
                      <button
                        onClick={() => setRows((rows) => rows.filter((other) => other !== row))}
                      >{`删除${row}`}</button>
                    </li>
                  )}
                </For>
              </ul>
              <Show when={playing()} fallback={<button onClick={() => setPlaying(true)}>播放</button>}>
                <button onClick={() => setPlaying(false)}>停止</button>
              </Show>
              <button disabled={saving()} onClick={save}>
                保存
              </button>
              <style>{"p:not(:focus-within) button + button { visibility: hidden }"}</style>
              <p>
                <button>文件</button>
                <button onClick={() => setAsking(true)}>重命名</button>
              </p>
              <Show when={isAsking()}>
                <Portal>
                  <button ref={(button) => queueMicrotask(() => button.focus())} onClick={() => setAsking(false)}>
                    取消
                  </button>
                  <button disabled={saving()} onClick={save}>
                    重试
                  </button>
                </Portal>
              </Show>
              <button onClick={({ currentTarget }) => currentTarget.blur()}>放开</button>
              <p contentEditable role="textbox" aria-label="正文" onKeyDown={(event) => event.currentTarget.blur()} />
              <button onClick={() => setOpen(false)}>离开</button>
            </div>
          </Show>
        </main>
      </div>
    )
  })
)

// Deleting 二 shows the search at work: its own `li` is gone, so the list is tried next, where the
// element now following the row 一 is the row 三. After the last row is deleted nothing follows, and
// the row before it is taken. With no rows left, the search goes up to the `div` and finds 播放
// beside the empty list.
test.each([
  ["a row that goes away", ["删除二"], "删除三"],
  ["the last rows", ["删除三", "删除二"], "删除一"],
  ["all rows", ["删除三", "删除二", "删除一"], "播放"],
  ["a button that becomes another one", ["播放"], "停止"],
  ["a button that is disabled while it works", ["保存"], "保存"],
  ["a button of an open card that is disabled while it works", ["文件", "重命名", "重试"], "重试"],
  ["a dialog whose opener is hidden without the focus", ["文件", "重命名", "取消"], "重命名"]
])("after %s, the focus is where keyboard users expect it", async (_, pressed, next) => {
  for (const name of pressed) {
    // Focused by script, since a click would send a pointerdown and turn the recovery off.
    button(name).element().focus()
    await userEvent.keyboard("{Enter}")
    // The recovery comes after a delay, so the next press has to wait until the focus has left the
    // body.
    await expect.poll(() => document.activeElement).not.toBe(document.body)
  }
  await expect.element(button(next)).toHaveFocus()
})

// The first two controls blur themselves but stay usable, so nothing needs replacing. 离开 replaces
// all that `main` contains, and the remembered places end below `main`. The last case uses the
// pointer instead of a key.
test.each([
  ["放开", () => userEvent.keyboard("{Enter}")],
  ["正文", () => userEvent.keyboard("{Escape}")],
  ["离开", () => userEvent.keyboard("{Enter}")],
  ["删除二", () => button("删除二").click()]
])("“%s” leaves the page without a focus", async (name, press) => {
  const control = button(name).or(page.getByRole("textbox", { name })).element() as HTMLElement
  control.focus()
  await press()
  // Twice the delay of the recovery. Without this wait the check would pass before an unwanted
  // recovery could happen.
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(document.activeElement).toBe(document.body)
})
