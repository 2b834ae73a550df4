/*
 * Mounts tool cards with a short text as details, and checks after clicks and key presses whether
 * that text is in the document.
 */
import { createSignal } from "solid-js"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { mount } from "#renderer/test/platform.tsx"
import { BasicTool, type BasicToolProps } from "#renderer/timeline/tool/basic.tsx"

const details = page.getByText("详情")

// Each pair holds the props and whether the details show after one click. A card that starts open
// is closed by it unless `locked`; with `open: false` and no `onOpenChange`, the card stays
// closed.
test.each<[Partial<BasicToolProps>, boolean]>([
  [{}, true],
  [{ status: "running" }, false],
  [{ status: "running", allowOpenWhilePending: true }, true],
  [{ defaultOpen: true }, false],
  [{ defaultOpen: true, locked: true }, true],
  [{ open: false }, false],
  [{ forceOpen: true }, true],
  [{ hideDetails: true }, false]
])("whether a click on a card with %j shows its details: %s", async (props, shown) => {
  await mount(() => (
    <BasicTool {...props} trigger={{ title: "标题" }}>
      详情
    </BasicTool>
  ))
  await page.getByText("标题").click()
  expect(details.elements()).toHaveLength(Number(shown))
})

test("deferred details are rendered only while the card is open, and the keyboard can open it", async () => {
  const [open, setOpen] = createSignal(false)
  const built = vi.fn(() => <p>详情</p>)
  await mount(() => (
    <BasicTool trigger={{ title: "标题" }} open={open()} onOpenChange={setOpen} defer>
      {built()}
    </BasicTool>
  ))
  // Opened and closed again before a frame has passed, the deferred details are not built at all.
  setOpen(true)
  setOpen(false)
  await new Promise(requestAnimationFrame)
  expect(built).not.toHaveBeenCalled()

  page.getByRole("button", { name: "标题" }).element().focus()
  await userEvent.keyboard("{Enter}")
  await expect.element(details).toBeVisible()
  expect(built).toHaveBeenCalledOnce()
  // Space closes the card, and `defer` then removes the details instead of hiding them.
  await userEvent.keyboard(" ")
  await expect.element(details).not.toBeInTheDocument()
})
