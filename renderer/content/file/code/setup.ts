// Settings, highlighting workers and texts that all code views of the page share.

import { i18n, preloadHighlighter, registerCustomTheme } from "@pierre/diffs"
import { WorkerPoolManager } from "@pierre/diffs/worker"
// oxlint-disable-next-line import/default -- the bundler makes a class of the script
import HighlightWorker from "@pierre/diffs/worker/worker.js?worker"
import { createComputed } from "solid-js"
import { CODE_THEME, codeTheme } from "#renderer/content/highlight/theme.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import shadowStyle from "./shadow.css?inline"

registerCustomTheme(CODE_THEME, async () => codeTheme)

/**
 * A paragraph is a single long line. So changed words are marked in both layouts, and the limits cut off only lines
 * that are no prose. Comparing two long paragraphs without common words takes a second.
 */
const highlighting = {
  theme: CODE_THEME,
  preferredHighlighter: "shiki-wasm",
  lineDiffType: "word-alt",
  maxLineDiffLength: 3000,
  tokenizeMaxLineLength: 10_000
} as const

export const defaultOptions = {
  ...highlighting,
  overflow: "wrap",
  diffIndicators: "classic",
  lineHoverHighlight: "both",
  expansionLineCount: 20,
  disableFileHeader: true,
  unsafeCSS: shadowStyle
} as const

/** Estimates for rows that aren't drawn yet. They match the values in viewer.css. */
export const metrics = { hunkLineCount: 30, lineHeight: 24, diffHeaderHeight: 0, spacing: 0 }

/** After this timeout the library never tries its workers again. Its default is too short for a busy laptop. */
const workers = { workerFactory: () => new HighlightWorker(), poolSize: 2, workerInitializationTimeout: 60_000 }
let pool: WorkerPoolManager | undefined

/**
 * The first rows wait for a highlighter on the main thread, although they have no colors yet. Loaded here, before the
 * pool asks for it, it uses the light JavaScript engine instead of the workers' slow WebAssembly one.
 */
preloadHighlighter({ themes: [CODE_THEME], langs: [], preferredHighlighter: "shiki-js" }).catch(
  logFailure("load the highlighter")
)

/** Returns the pool, which starts on first use and lives as long as the page. */
export const getWorkerPool = () => (pool ??= new WorkerPoolManager(workers, highlighting))

let translatedInto: string | undefined

export function useCodeViewTexts() {
  const { t, plural, intl } = useLanguage()
  createComputed(() => {
    const one = plural("ui.file.unchanged", 1)
    const other = t("ui.file.unchanged.other", { count: "#" })
    // Setting the texts redraws all views of the page.
    if (translatedInto === other) return
    translatedInto = other
    i18n.set({
      locale: intl(),
      messages: {
        unmodifiedLines: `{count, plural, one {${one}} other {${other}}}`,
        unknownUnmodifiedLines: t("ui.file.moreUnchanged"),
        expandAll: t("ui.file.expandAll"),
        expandLine: t("ui.file.expandLine"),
        noNewlineAtEndOfFile: t("ui.file.noNewline")
      }
    })
  })
}
