/*
 * Checks that a memo created inside another memo shows the current value after transitions to
 * another page and back. Each transition changes the id and then forces a second computation of
 * the rows.
 */
import { createMemo, createRenderEffect, createRoot, createSignal, startTransition, Suspense } from "solid-js"
import { expect, onTestFinished, test } from "vitest"

test("a derived value is that of the new page, also when its reader was drawn twice on the way there", async () => {
  const [id, show] = createSignal("甲")
  const [draws, drawAgain] = createSignal(0)
  const page = createRoot((dispose) => {
    onTestFinished(dispose)
    // Only now are there transitions.
    Suspense({ children: undefined })
    const title = createMemo(() => `论文${id()}`)
    const rows = createMemo(() => {
      if (draws() < 0 || id() !== "甲") return []
      // Belongs to the run of `rows` that creates it, and is disposed when `rows` runs again.
      const row = createMemo(title)
      return [row]
    })
    createRenderEffect(rows)
    return { title, rows }
  })
  for (const next of ["乙", "甲"])
    await startTransition(() => {
      show(next)
      page.rows()
      drawAgain((count) => count + 1)
    })
  expect([page.title(), ...page.rows().map((row) => row())]).toEqual(["论文甲", "论文甲"])
})
