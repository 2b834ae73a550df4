// The longest task of the page while the user browses and filters a project of 100,000 files.

import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import type { Row } from "#bench/side.ts"
import { withDesk } from "#bench/window/timeline.ts"

const FILES_IN_FOLDER = 5000

export const fileTreeRows: readonly Row[] = [
  { work: "file tree: 100,000 files with a filter, longest task", unit: "ms", ours: measureBrowsing(20), runs: 3 }
]

/** Each run opens one more folder, scrolls to its end, and types into the filter. */
function measureBrowsing(folders: number) {
  return withDesk(async (desk) => {
    const { page } = desk
    for (let folder = 10; folder < 10 + folders; folder++) {
      const path = join(desk.project, `样地${folder}`)
      mkdirSync(path)
      for (let file = 0; file < FILES_IN_FOLDER; file++) writeFileSync(join(path, `观测-${folder}-${file}.csv`), "")
    }
    desk.model.say("好的")
    await desk.send("你好")
    await page.locator("main").getByText("好的").waitFor()
    await page.getByRole("button", { name: "显示或隐藏侧面板" }).click()
    const panel = page.locator("#review-panel")
    await panel.locator("header").getByRole("button", { name: "打开文件" }).first().click()
    const filter = panel.locator("input")
    const row = (path: string) => panel.locator(`[data-path^="${path}"]`).first()
    await row("样地10").waitFor()
    await page.evaluate(recordLongestTask)
    let folder = 15

    return async () => {
      await page.evaluate("window.longestTask = 0")
      await row(`样地${--folder}`).click()
      await row(`样地${folder}/`).waitFor()
      await page.keyboard.press("End")
      await row(`样地${9 + folders}`).waitFor()
      await filter.pressSequentially(`${folder}-4321`, { delay: 80 })
      await row(`样地${folder}/观测-${folder}-4321`).waitFor({ timeout: 120_000 })
      await filter.press("Escape")
      await row("样地10").waitFor()
      return page.evaluate<number>("longestTask")
    }
  })
}

/** A script for the page. The length of a task is the time between two messages that directly follow each other. */
const recordLongestTask = `{
  const { port1, port2 } = new MessageChannel()
  let last = performance.now()
  port1.onmessage = () => {
    const now = performance.now()
    window.longestTask = Math.max(window.longestTask ?? 0, now - last)
    last = now
    port2.postMessage(null)
  }
  port2.postMessage(null)
}`
