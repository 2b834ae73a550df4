// A Chinese thesis of 300 pages in the PDF view, without the rest of the application, and a dense figure in the real window.

import { execFile } from "node:child_process"
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import { promisify } from "node:util"
import { Effect } from "effect"
import { projectOf, type Row, type Side } from "#bench/side.ts"
import { emptyPage } from "#bench/window/page.ts"
import { untilPainted, withDesk } from "#bench/window/timeline.ts"
import { hasTex } from "#scripts/system-packages.ts"

const WORKER = fileURLToPath(import.meta.resolve("pdfjs-dist/build/pdf.worker.min.mjs"))

const paragraph =
  "考虑到热量在街区间传递，本文用 $T = \\rho W T + \\beta G$ 估计绿地的降温作用，它随距离而减弱。".repeat(6)
/**
 * Each of the 300 sections ends with a page break, which gives the 300 pages as long as four
 * paragraphs fit on one.
 */
const THESIS = `\\documentclass{ctexart}\\begin{document}
${`\\section{空间溢出}${`${paragraph}\n\n`.repeat(4)}\\newpage\n`.repeat(300)}\\end{document}`

/** Each label is a piece of text of its own. The last one is at the end of the page. */
const LABELS = `\\documentclass{article}\\usepackage[margin=1cm]{geometry}\\pagestyle{empty}\\begin{document}\\tiny
\\noindent\\begin{picture}(500,700)
${Array.from({ length: 4000 }, (_, index) => `\\put(${(index % 50) * 10},${700 - Math.floor(index / 50) * 8}){${index % 10}}`).join("\n")}
\\put(0,50){End}\\end{picture}\\end{document}`

/**
 * Without TeX there is nothing to typeset the documents with, so the list is empty and these rows
 * are left out.
 */
export const pdfRows: readonly Row[] = hasTex()
  ? [
      { work: "PDF of 300 pages: first page", unit: "ms", ours: measureReading("firstPageMs") },
      { work: "PDF of 300 pages: scrolling, frames", unit: "/s", ours: measureReading("framesPerSecond"), runs: 3 },
      { work: "PDF of 300 pages: most canvases", unit: "", ours: measureReading("canvases"), runs: 1 },
      { work: "PDF of 4,000 labels: until its text shows", unit: "ms", ours: openLabels(), runs: 3 }
    ]
  : []

/**
 * The figure is the name of a property in the result of the page's own measureReading. Each row
 * typesets the thesis and opens a page for itself, so the figures don't come from one shared
 * reading.
 */
function measureReading(figure: string): Side {
  return Effect.gen(function* () {
    const cwd = yield* projectOf(1)
    const page = yield* emptyPage
    writeFileSync(join(cwd, "thesis.tex"), THESIS)
    // In batch mode TeX doesn't stop at an error to ask for input, which would hang the benchmark.
    // If it exits with an error, the promise rejects and the measurement ends there.
    yield* Effect.promise(() => promisify(execFile)("xelatex", ["-interaction=batchmode", "thesis.tex"], { cwd }))
    // The PDF lies in the project's folder, so this route is what makes "/thesis.pdf" available to
    // the page.
    yield* Effect.promise(() =>
      page.route("**/thesis.pdf", (route) => route.fulfill({ path: join(cwd, "thesis.pdf") }))
    )
    // Load the worker as it is shipped: the development server would add a source map of five megabytes.
    yield* Effect.promise(() => page.route("**/pdf.worker.min.mjs", (route) => route.fulfill({ path: WORKER })))
    const measure = `import("/test/latex/reading.tsx").then(({ measureReading }) => measureReading("/thesis.pdf"))`
    return Effect.promise(() => page.evaluate<number>(`${measure}.then((figures) => figures.${figure})`))
  })
}

function openLabels() {
  return withDesk(async ({ page, project }) => {
    writeFileSync(join(project, "labels.tex"), LABELS)
    // The file is typeset before the panel is used, and its entry is awaited below, because the
    // measuring script clicks the entry without checking that it exists.
    await promisify(execFile)("xelatex", ["-interaction=batchmode", "labels.tex"], { cwd: project })
    const panel = page.locator('[data-component="files-panel"]')
    await page.locator('[data-component="shell-navigation"] button[data-icon="folder"]').click()
    await panel.getByRole("button", { name: /^全部/ }).click()
    await panel.locator('[data-path="labels.pdf"]').waitFor()
    return async () => {
      // Yields undefined until the drawing exists, which the check below takes as not yet shown.
      // "End" is the last label in the source, so it stands for the whole text.
      const text = `document.querySelector('[data-component="pdf-drawing"]')?.textContent`
      // The click happens inside the page, so that the time contains no round trip between the
      // test and the browser.
      const elapsed = await page.evaluate<number>(`{
        const begun = performance.now()
        document.querySelector('[data-path="labels.pdf"]').click()
        ${untilPainted(`${text}?.includes("End")`, "performance.now() - begun")}
      }`)
      // Returns to the list, so that the next run finds the entry again. This is not part of the
      // time.
      await panel.locator('[data-icon="back"]').first().click()
      return elapsed
    }
  })
}
