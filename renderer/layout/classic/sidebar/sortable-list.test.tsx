/*
 * Drags rows of a sortable list with a real pointer and checks the resulting order. `openList`
 * mounts a list whose order lives in a signal and changes during the drag, as the list only
 * reports moves and leaves the reordering to its owner. It leaves the pointer on the first row's
 * handle, so a test can press at once.
 */
import { createSignal } from "solid-js"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { SortableList } from "#renderer/layout/classic/sidebar/sortable-list.tsx"
import { mount } from "#renderer/test/platform.tsx"
import { mouse, waitForFrames } from "#renderer/test/pointer.ts"
import "#renderer/style.css"

async function openList(names: string[]) {
  const [order, setOrder] = createSignal(names)
  const [dragged, setDragged] = createSignal<string>()
  const click = vi.fn()
  const open = vi.fn()
  // `to` is the target's index before the dragged row is taken out. Moving "一" onto "三" in 一, 二, 三
  // gives index 2, and so 二, 三, 一.
  const move = (key: string, to: number) =>
    setOrder(
      order()
        .filter((other) => other !== key)
        .toSpliced(to, 0, key)
    )
  await mount(() => (
    <SortableList
      keys={order()}
      onDragStart={({ draggable }) => void setDragged(draggable)}
      onDragOver={({ draggable, droppable }) => droppable && move(draggable, order().indexOf(droppable))}
      onDragEnd={() => void setDragged()}
      renderOverlay={() => <b>{dragged()} under the pointer</b>}
    >
      {(name) => (
        <div style={{ height: name === "长" ? "160px" : "40px", width: "200px" }}>
          <button data-drag-handle="" onClick={click}>
            {name}
          </button>
          <a href="#" onClick={open}>
            open {name}
          </a>
        </div>
      )}
    </SortableList>
  ))
  await mouse.move(page.getByRole("button", { name: names[0]!, exact: true }).element())
  // Waits until the drag module is loaded, and then two frames for it to take hold of the rows. An
  // earlier press might not start a drag.
  await import("#renderer/layout/classic/sidebar/row-dragging.tsx")
  await waitForFrames(2)
  return { order, click }
}

/**
 * Moves down in steps of 8 pixels, rounded up to a whole step: 88 takes 11 moves.
 */
async function pull(pixels: number) {
  for (let moved = 0; moved < pixels; moved += 8) await mouse.moveBy(0, 8)
}

test("a row moves while it is dragged by its handle, and Escape restores the order", async () => {
  const { order, click } = await openList(["一", "二", "三"])
  await mouse.down()
  await pull(88)
  await expect.poll(order).toEqual(["二", "三", "一"])
  await expect.element(page.getByText("一 under the pointer")).toBeVisible()
  await mouse.up()
  await expect.element(page.getByText("一 under the pointer")).not.toBeInTheDocument()
  // Releasing the pointer over a handle after a drag must not count as a click on it.
  expect([order(), click.mock.calls]).toEqual([["二", "三", "一"], []])

  await mouse.move(page.getByRole("button", { name: "二", exact: true }).element())
  await mouse.down()
  await pull(48)
  await expect.poll(order).toEqual(["三", "二", "一"])
  // The drag began with "二" at index 0, where "三" is now. Cancelling moves "二" onto "三" again,
  // which restores 二, 三, 一.
  await userEvent.keyboard("{Escape}")
  await mouse.up()
  await expect.poll(order).toEqual(["二", "三", "一"])

  // The link lies outside the handle, so pulling it must leave the order alone.
  await mouse.move(page.getByRole("link", { name: "open 二" }).element())
  await mouse.down()
  await pull(48)
  await mouse.up()
  expect(order()).toEqual(["二", "三", "一"])
})

test("a tall row and a low one swap places once, not back and forth", async () => {
  const { order } = await openList(["长", "短"])
  const seen = new Set<string>()
  await mouse.down()
  // Takes 23 steps, 184 pixels in all, and records the order after each one, once two frames have
  // passed.
  for (let moved = 0; moved < 180; moved += 8) {
    await mouse.moveBy(0, 8)
    await waitForFrames(2)
    seen.add(order().join())
  }
  await mouse.up()
  expect([...seen]).toEqual(["长,短", "短,长"])
})
