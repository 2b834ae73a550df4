// A Chinese thesis of 300 pages in the PDF view, without the rest of the application.

import { execFile } from "node:child_process"
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import { promisify } from "node:util"
import { Effect } from "effect"
import { projectOf, type Row, type Side } from "#bench/side.ts"
import { emptyPage } from "#bench/window/page.ts"
import { hasTex } from "#scripts/system-packages.ts"

const WORKER = fileURLToPath(import.meta.resolve("pdfjs-dist/build/pdf.worker.min.mjs"))

const paragraph =
  "考虑到热量在街区间传递，本文用 $T = \\rho W T + \\beta G$ 估计绿地的降温作用，它随距离而减弱。".repeat(6)
const THESIS = `\\documentclass{ctexart}\\begin{document}
${`\\section{空间溢出}${`${paragraph}\n\n`.repeat(4)}\\newpage\n`.repeat(300)}\\end{document}`

export const pdfRows: readonly Row[] = hasTex()
  ? [
      { work: "PDF of 300 pages: first page", unit: "ms", ours: measureReading("firstPageMs") },
      { work: "PDF of 300 pages: scrolling, frames", unit: "/s", ours: measureReading("framesPerSecond"), runs: 3 },
      { work: "PDF of 300 pages: most canvases", unit: "", ours: measureReading("canvases"), runs: 1 }
    ]
  : []

function measureReading(figure: string): Side {
  return Effect.gen(function* () {
    const cwd = yield* projectOf(1)
    const page = yield* emptyPage
    writeFileSync(join(cwd, "thesis.tex"), THESIS)
    yield* Effect.promise(() => promisify(execFile)("xelatex", ["-interaction=batchmode", "thesis.tex"], { cwd }))
    yield* Effect.promise(() =>
      page.route("**/thesis.pdf", (route) => route.fulfill({ path: join(cwd, "thesis.pdf") }))
    )
    // Load the worker as it is shipped: the development server would add a source map of five megabytes.
    yield* Effect.promise(() => page.route("**/pdf.worker.min.mjs", (route) => route.fulfill({ path: WORKER })))
    const measure = `import("/test/latex/reading.tsx").then(({ measureReading }) => measureReading("/thesis.pdf"))`
    return Effect.promise(() => page.evaluate<number>(`${measure}.then((figures) => figures.${figure})`))
  })
}
