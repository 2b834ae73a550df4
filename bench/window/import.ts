// Imports a thesis folder with 300 files in the real window: from choosing it until the result is shown.

import { randomBytes } from "node:crypto"
import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import type { Row } from "#bench/side.ts"
import { withDesk } from "#bench/window/timeline.ts"
import { ask } from "#test/app/shell/bridge.ts"

/**
 * Each section writes one .tex file and one picture, so 150 sections give the 300 files in the
 * names of the rows. The main.tex that joins them comes on top.
 */
const SECTIONS = 150
const PICTURE_BYTES = 150_000

export const importRows: readonly Row[] = [
  { work: "LaTeX: import of 300 files", unit: "ms", ours: measureImport("whole"), runs: 3 },
  {
    work: "LaTeX: import of 300 files, main process's longest pause",
    unit: "ms",
    ours: measureImport("pause"),
    runs: 3
  }
]

/**
 * The folder is written once, before the runs, and each run imports the same folder again.
 */
function measureImport(figure: "whole" | "pause") {
  return withDesk(async ({ app, page, home }) => {
    const folder = writeThesis(join(home, "学位论文"))

    return async () => {
      // Not awaited yet: the request settles only after the clicks below have gone through the
      // dialog.
      const answer = ask(page, "quorvel.importDocuments", "latex-folder")
      await app.frame.getByLabel("位置").fill(folder)
      // The watch runs only for its own figure, because its constant requests would add load to
      // the measured import.
      if (figure === "pause") await page.evaluate(watchMainProcess)
      const start = performance.now()
      await app.frame.getByRole("button", { name: /^(打开|选择)/ }).click()
      await app.frame.getByRole("button", { name: "导入", exact: true }).click()
      const result = await answer
      // An import that fails early would otherwise count as a fast one.
      if (result.status !== "complete" || result.documents.length === 0) throw new Error(JSON.stringify(result))
      // The comma expression first ends the loop of the watch, then returns the longest delay
      // noted so far.
      return figure === "whole" ? performance.now() - start : page.evaluate<number>("(watch.on = false, watch.longest)")
    }
  })
}

/** A script for the page, which repeats a trivial request to the main process and notes the longest delay. */
const watchMainProcess = `void (async () => {
  const watch = (window.watch = { on: true, longest: 0 })
  while (watch.on) {
    const start = performance.now()
    await api.quorvel.hide()
    watch.longest = Math.max(watch.longest, performance.now() - start)
  }
})()`

function writeThesis(folder: string) {
  for (const name of ["章", "图"]) mkdirSync(join(folder, name), { recursive: true })
  const text = "图神经网络通过消息传递聚合邻居的特征。\n".repeat(150)
  const inputs = Array.from({ length: SECTIONS }, (_, index) => {
    writeFileSync(join(folder, `章/${index}.tex`), `${text}\\includegraphics{图/${index}}`)
    // Random bytes barely compress, so the pictures come to 150 × 150,000 bytes, or 22.5 MB.
    writeFileSync(join(folder, `图/${index}.png`), randomBytes(PICTURE_BYTES))
    return `\\input{章/${index}}\n`
  })
  writeFileSync(join(folder, "main.tex"), `\\documentclass{ctexbook}\n${inputs.join("")}`)
  return folder
}
