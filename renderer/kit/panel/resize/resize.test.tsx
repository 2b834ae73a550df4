/*
 * Browser tests of the separator, the panel handle and the pair of panes. Signals play the caller
 * that stores the reported values, except where a fixed size is wanted. Most checks compare the
 * complete list of callbacks, so a surplus call fails as much as a missing one.
 */
import { createSignal, Show } from "solid-js"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { ResizeHandle } from "#renderer/kit/panel/resize/handle.tsx"
import { ResizablePanels } from "#renderer/kit/panel/resize/panels.tsx"
import { ResizeSeparator } from "#renderer/kit/panel/resize/separator.tsx"
import { mount } from "#renderer/test/platform.tsx"
import { mouse } from "#renderer/test/pointer.ts"

const separator = page.getByRole("separator")

/**
 * `Show` ties the handle to the drag key: another string keeps it mounted with a new key, while
 * undefined removes it. The padding leaves room to drag 300 pixels to the left.
 */
async function openSeparator() {
  const [value, setValue] = createSignal(300)
  const [dragKey, setDragKey] = createSignal<string | undefined>("对话")
  const committed = vi.fn()
  await mount(() => (
    <div style={{ display: "flex", height: "200px", padding: "0 400px" }}>
      <Show when={dragKey()}>
        <ResizeSeparator
          reverse
          value={value()}
          min={240}
          max={400}
          dragKey={dragKey()}
          onValueChange={setValue}
          onValueCommit={committed}
        />
      </Show>
    </div>
  ))
  return { value, setDragKey, committed }
}

/**
 * The id must be that of the pressed mouse, since a drag ignores other pointers. `buttons`
 * defaults to 0, so a pointermove made here looks like a move with no button held.
 */
const pointerEvent = (type: string) => () => dispatchEvent(new PointerEvent(type, { pointerId: 1 }))

test.each<[string, (setDragKey: (key: string | undefined) => void) => unknown]>([
  ["a release", () => mouse.up()],
  ["a cancelled pointer", pointerEvent("pointercancel")],
  ["a move without the button", pointerEvent("pointermove")],
  ["the loss of capture", () => separator.element().releasePointerCapture(1)],
  ["a window that loses the focus", () => dispatchEvent(new Event("blur"))],
  ["a new drag key", (setDragKey) => setDragKey("文档")],
  ["the removal of the handle", (setDragKey) => setDragKey(undefined)]
])("a drag that %s ends is committed once", async (_, interrupt) => {
  const { value, setDragKey, committed } = await openSeparator()
  await mouse.move(separator.element())
  await mouse.down()
  // With `reverse`, moving left grows the value: 300 + 300 is cut to 400. The way back leaves a
  // travel of 50 from the press, hence 350; counting from the cut value would give 240.
  await mouse.moveBy(-300, 0)
  expect(value()).toBe(400)
  await mouse.moveBy(250, 0)
  await interrupt(setDragKey)
  // The drag is already over, so neither this move nor the release may change or commit anything.
  await mouse.moveBy(30, 0)
  await mouse.up()
  expect([value(), committed.mock.calls]).toEqual([350, [[350]]])
  expect(document.querySelector('[data-component="resize-shield"]')).toBeNull()
})

test("each arrow key along the direction is committed separately", async () => {
  const { committed } = await openSeparator()
  // ArrowLeft commits 316 and ArrowRight goes back to 300. ArrowUp lies across the direction, and
  // neither it nor Home commits anything.
  await userEvent.keyboard("{Tab}{ArrowLeft}{ArrowUp}{Home}{ArrowRight}")
  expect(committed.mock.calls.flat()).toEqual([316, 300])
})

test("keys move the handle of a panel within its limits, each in the direction of its arrow", async () => {
  const [size, setSize] = createSignal(200)
  // Writes the size back, so each key starts from the result of the one before.
  const resize = vi.fn((next: number) => void setSize(next))
  await mount(() => (
    <ResizeHandle label="终端" direction="vertical" size={size()} min={100} max={300} onResize={resize} />
  ))
  // A vertical handle sits at the start edge by default, so up grows the panel: 200 + 16 = 216,
  // then with Shift 216 − 40 = 176. ArrowLeft does nothing. ArrowUp at the maximum still reports
  // 300.
  await userEvent.keyboard("{Tab}{ArrowUp}{Shift>}{ArrowDown}{/Shift}{ArrowLeft}{End}{ArrowUp}{Home}")
  expect(resize.mock.calls.flat()).toEqual([216, 176, 300, 300, 100])
})

test("a panel dragged below its threshold keeps its minimum size and collapses on release; a double click is reported", async () => {
  const log: unknown[] = []
  await mount(() => (
    <div style={{ position: "relative", top: "100px", height: "200px" }}>
      <ResizeHandle
        label="终端"
        direction="vertical"
        size={200}
        min={100}
        max={300}
        collapseThreshold={50}
        onResize={(size) => log.push(size)}
        onCollapseChange={(collapsed) => log.push(collapsed)}
        onCollapse={() => log.push("collapse")}
        onDblClick={() => log.push("reset")}
      />
    </div>
  ))
  await mouse.move(separator.element())
  await mouse.down()
  // The travel from the press is −20, 170, 120 and 170, and `size` stays 200, so the wanted sizes
  // are 220, 30, 80 and 30. Only 30 is below the threshold of 50; 80 ends the collapsed state but
  // is still raised to the minimum of 100.
  for (const step of [-20, 190, -50, 50]) await mouse.moveBy(0, step)
  await mouse.up()
  expect(log).toEqual([220, true, 100, false, 100, true, 100, "collapse"])
  // The presses of a double click are drags too, and log entries when they end, so only the last
  // entry is compared.
  await separator.dblClick()
  expect(log.at(-1)).toBe("reset")
})

test("panes follow pointer and keys, are stacked when narrow, and stay mounted while hidden", async () => {
  const [ratio, setRatio] = createSignal(0.5)
  const [width, setWidth] = createSignal(1000)
  const [mode, setMode] = createSignal<"split" | "second">("split")
  await mount(() => (
    <ResizablePanels
      label="分栏"
      mode={mode()}
      ratio={ratio()}
      onRatioChange={setRatio}
      style={{ width: `${width()}px`, height: "400px" }}
    >
      <textarea />
      <p>PDF</p>
    </ResizablePanels>
  ))
  // Kept as an element rather than a locator, so the later checks prove that the same node
  // survives.
  const source = page.getByRole("textbox").element()
  await mouse.move(separator.element())
  await mouse.down()
  await mouse.moveBy(100, 0)
  await mouse.up()
  expect(source.clientWidth).toBe(600)
  separator.element().focus()
  // End gives 0.8, where ArrowRight can't go further. Shift with ArrowLeft leads to 0.7 and
  // ArrowLeft to 0.68, which is 680 of 1000 pixels.
  await userEvent.keyboard("{End}{ArrowRight}{Shift>}{ArrowLeft}{/Shift}{ArrowLeft}")
  expect(source.clientWidth).toBe(680)
  // Exactly the widest size that is still stacked. The ratio now applies to the height: 0.68 × 400
  // = 272.
  setWidth(850)
  await expect.poll(() => source.clientHeight).toBe(272)
  setMode("second")
  // The hidden pane has no height but is still in the document, and the other one takes all 400
  // pixels.
  expect([source.isConnected, source.clientHeight, page.getByText("PDF").element().clientHeight]).toEqual([
    true,
    0,
    400
  ])
})
