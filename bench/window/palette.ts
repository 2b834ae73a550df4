// The time from a key press until the palette shows the matching files.

import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import type { Row } from "#bench/side.ts"
import { withDesk } from "#bench/window/timeline.ts"

export const paletteRows: readonly Row[] = [
  { work: "palette: key to results, 20,000 files", unit: "ms", ours: keyToResults(20_000) }
]

function keyToResults(count: number) {
  return withDesk(async ({ page, editor, client, project }) => {
    for (let index = 0; index < count; index++) {
      // The files are spread over 200 folders, so 20,000 files make 100 in each.
      const folder = join(project, `第 ${index % 200} 组`)
      mkdirSync(folder, { recursive: true })
      writeFileSync(join(folder, `观察记录-${index}.md`), "")
    }
    await client.instance.dispose()
    await editor.click()
    await page.keyboard.press("Control+Shift+P")
    const field = page.getByRole("combobox")
    let wanted = count

    return async () => {
      // Each run looks for another file, so that no result is repeated: 19863 first, then 19726.
      // With 20,000 files the number stays positive for 145 runs.
      const name = `记录-${(wanted -= 137)}`
      await field.fill("记录-1")
      await page.getByRole("option", { name: "记录-1.md" }).waitFor()
      // The listener must be in place before the text is filled in, and "void" lets this call
      // return without waiting for the promise. The time counts from the input event itself, and
      // the timeout lets the frame with the result be painted first.
      await page.evaluate(`void (window.shown = new Promise((done) => {
        addEventListener("input", ({ timeStamp }) => requestAnimationFrame(function look() {
          const found = document.querySelector('[role="listbox"]').textContent.includes("${name}.md")
          if (found) setTimeout(() => done(performance.now() - timeStamp))
          else requestAnimationFrame(look)
        }), { once: true, capture: true })
      }))`)
      await field.fill(name)
      return page.evaluate<number>("shown")
    }
  })
}
