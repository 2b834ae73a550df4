/*
 * Checks in a real browser how toasts are merged, timed, spread, swiped and placed. The list of
 * toasts is shared by the whole module, so each test has to leave it empty for the next. Content
 * checks poll where a leaving card is still drawn for a while.
 */
import { createEffect } from "solid-js"
import { afterEach, expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { ControlledDialog } from "#renderer/kit/dialog/controlled.tsx"
import { ToastRegion } from "#renderer/kit/toast/region.tsx"
import { dismissToast, showToast, toasts } from "#renderer/kit/toast/toast.ts"
import { mount, mountValue } from "#renderer/test/platform.tsx"
import { mouse } from "#renderer/test/pointer.ts"

const cards = () => [...document.querySelectorAll<HTMLElement>(".toast-v2")]
const texts = () => cards().map((card) => card.textContent)
const card = (id: number) => page.getByTestId(`toast-v2-${id}`)

afterEach(async () => {
  // Real timers come back first, so that removals started by the dismissals below don't wait on a
  // fake clock. Moving the mouse away keeps the next pile from starting out hovered.
  vi.useRealTimers()
  for (const toast of toasts()) dismissToast(toast.id)
  await mouse.move({ x: 1, y: 1 })
})

test("repeating the front toast replaces its actions, and repeating one further back moves it to the front", async () => {
  const retried = vi.fn()
  // The attempts differ only in their callback, which the comparison of toasts ignores, so they
  // count as equal.
  const failure = (attempt: number) =>
    showToast({
      title: "无法保存",
      persistent: true,
      actions: [{ label: "重试", onClick: () => retried(attempt), dismiss: false }]
    })
  const first = failure(1)
  await mount(ToastRegion)
  expect(failure(2)).toBe(first)
  expect(cards()).toHaveLength(1)
  await page.getByRole("button", { name: "重试" }).click()
  // Only the callback of the second attempt ran, so the button uses the replaced options.
  expect(retried.mock.calls).toEqual([[2]])

  showToast({ title: "已复制", persistent: true })
  // Ids count downwards: a smaller one proves that a new toast was created instead of the old one
  // being repeated.
  expect(failure(3)).toBeLessThan(first)
  await expect.poll(texts).toEqual(["无法保存重试", "已复制"])
})

test("toasts with different markup are different, and an effect that shows one runs once", async () => {
  // Each title is its own DOM element and is compared by identity.
  const effect = vi.fn(() => showToast({ title: <b>一</b> }))
  await mountValue(() => createEffect(effect))
  showToast({ title: <b>二</b> })
  expect(toasts()).toHaveLength(2)
  expect(effect).toHaveBeenCalledOnce()
})

test("a toast's duration counts only while the toast can be read", async () => {
  await mount(ToastRegion)
  // `performance` is faked as well, because the remaining time is computed from
  // `performance.now()`.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] })
  const oldest = showToast("一")
  for (const text of ["二", "三", "四"]) showToast(text)
  // Newest first, so the last card is the oldest toast, at index 3.
  expect(cards().map((each) => each.inert)).toEqual([false, false, false, true])
  // The three visible toasts run out together. The oldest has used none of its time yet and starts
  // now.
  vi.advanceTimersByTime(5000)
  expect(toasts().map((toast) => toast.id)).toEqual([oldest])

  // It uses 3000 of its 5000 ms, the minute under the pointer doesn't count, and the last 2000 ms
  // close it.
  vi.advanceTimersByTime(3000)
  await card(oldest).hover()
  vi.advanceTimersByTime(60_000)
  expect(toasts()).toHaveLength(1)
  await mouse.move({ x: 1, y: 1 })
  vi.advanceTimersByTime(2000)
  expect(toasts()).toEqual([])
})

test("the pile spreads when hovered, and a toast can be swiped away without closing the dialog below", async () => {
  const closed = vi.fn()
  await mount(() => [<ToastRegion />, <ControlledDialog open title="导出" onOpenChange={closed} />])
  const back = showToast({ title: "已下载", description: "论文.pdf", persistent: true })
  const front = showToast({ title: "已复制", persistent: true })
  await card(front).hover()
  const box = (id: number) => card(id).element().getBoundingClientRect()
  // The 12 px are the gap that the pile adds for each toast in front.
  await expect.poll(() => box(front).top - box(back).bottom).toBe(12)
  await mouse.move(card(front).element())
  await mouse.down()
  // 60 px is beyond the swipe threshold of 45.
  await mouse.moveBy(0, 60)
  await mouse.up()
  await expect.poll(texts).toEqual(["已下载论文.pdf"])
  expect(closed).not.toHaveBeenCalled()
})

test("a toast covers no button of a dialog", async () => {
  await page.viewport(1272, 768)
  const footer = <button type="button">连接</button>
  await mount(() => [
    <ToastRegion />,
    <ControlledDialog open title="连接服务商" size="large" footer={footer} onOpenChange={() => {}}>
      <div style={{ height: "400px" }} />
    </ControlledDialog>
  ])
  const toast = showToast({ title: "有些设置没有生效", description: "一\n二\n三\n四\n五", persistent: true })
  const box = (element: Element) => element.getBoundingClientRect()
  const button = box(page.getByRole("button", { name: "连接" }).element())
  // The card has to lie wholly to the right of the button or wholly below it.
  await expect
    .poll(() => box(card(toast).element()))
    .toSatisfy(({ left, top }: DOMRect) => left >= button.right || top >= button.bottom)
})
