// The time from an edit of a LaTeX file until the new page of the PDF is shown, in the real window.

import { afterEachEdit, compileByHand, MAIN } from "#bench/compile.ts"
import type { Row } from "#bench/side.ts"
import { withDesk } from "#bench/window/timeline.ts"
import { hasTex } from "#scripts/system-packages.ts"
import { ask } from "#test/app/shell/bridge.ts"

const TITLE = "城市绿地"

const compileInWindow = withDesk(async ({ page }) => {
  const command = { product: "latex", action: "create", title: TITLE, engine: "xelatex" } as const
  await ask(page, "quorvel.manageProject", command)
  const projects = await ask(page, "quorvel.latex.projects", { offset: 0, limit: 1 })
  // Takes the first project of the list, or an empty ID if the request fails or the list is empty.
  const projectID = (projects.ok && projects.value[0]?.id) || ""
  await page.getByRole("button", { name: "我的文档" }).click()
  // Only the start of the name is compared, as more text may follow the title in the button.
  await page.getByRole("button", { name: new RegExp(`^${TITLE}`) }).click()
  const canvas = page.locator('[data-component="latex-canvas"]')
  await canvas.getByRole("button", { name: "分屏", exact: true }).click()
  const compile = canvas.getByRole("button", { name: "编译", exact: true }).first()

  return afterEachEdit(async (text) => {
    const files = await ask(page, "quorvel.latex.files", projectID)
    // Asked anew before each save, because the last edit may have changed the version. It falls
    // back to 1 if the file isn't found.
    const version = (files.ok && files.value.find(({ path }) => path === MAIN)?.version) || 1
    await ask(page, "quorvel.latex.save", projectID, MAIN, text, version)
    // The mark has to be set before the click. Set later, it could land on the new page, and the
    // wait below would never end.
    await page.evaluate(markPicture)
    await compile.click()
    await page.evaluate(untilDrawnAnew)
  })
})

const picture = `document.querySelector('[data-slot="pdf-scroller"] canvas')`
/**
 * Relies on a new page being drawn in a new canvas element, which lacks the mark. If there is no
 * canvas yet, nothing is marked, and the first one to appear counts as new.
 */
const markPicture = `${picture}?.setAttribute("data-old", "")`

/** Checks every frame. Playwright's own waiting would check only twice a second. */
const untilDrawnAnew = `new Promise((drawn) => {
  const look = () => (${picture}?.matches(":not([data-old])") ? drawn() : requestAnimationFrame(look))
  look()
})`

/**
 * Without TeX there is nothing to compile with, so the list is empty.
 */
export const compilingRows: readonly Row[] = hasTex()
  ? [
      {
        work: "LaTeX: compile after an edit, until its page shows",
        unit: "ms",
        ours: compileInWindow,
        beside: compileByHand,
        referenceName: "by hand"
      }
    ]
  : []
