// What all code views of the page share: settings, highlighting workers and texts.

import { i18n, preloadHighlighter, registerCustomTheme } from "@pierre/diffs"
import { WorkerPoolManager } from "@pierre/diffs/worker"
// oxlint-disable-next-line import/default -- the bundler makes a class of the script
import HighlightWorker from "@pierre/diffs/worker/worker.js?worker"
import { createComputed } from "solid-js"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { failed } from "#renderer/platform/failed.ts"
import { CODE_THEME, codeTheme } from "#renderer/review/highlight/theme.ts"
import shadowStyle from "./shadow.css?inline"

registerCustomTheme(CODE_THEME, async () => codeTheme)

/**
 * A paragraph is one line, so the changed words are marked in either layout, and only what is no text is cut off. To
 * compare two long paragraphs that have nothing in common takes a second.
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

/** For the rows that are not drawn; the same as in viewer.css. */
export const metrics = { hunkLineCount: 30, lineHeight: 24, diffHeaderHeight: 0, spacing: 0 }

/** The library gives up on its workers for good after a few seconds, which a busy laptop can need to start them. */
const workers = { workerFactory: () => new HighlightWorker(), poolSize: 2, workerInitializationTimeout: 60_000 }
let pool: WorkerPoolManager | undefined

/**
 * The first rows wait for a highlighter on the page, though they have no colours yet. Asked for before the pool does
 * it, that one goes without the workers' engine, which takes longer to load than all the rest.
 */
preloadHighlighter({ themes: [CODE_THEME], langs: [], preferredHighlighter: "shiki-js" }).catch(
  failed("load the highlighter")
)

/** Starts on first use and lives as long as the page. */
export const getWorkerPool = () => (pool ??= new WorkerPoolManager(workers, highlighting))

let translatedInto: string | undefined

export function useCodeViewTexts() {
  const { t, plural, locale } = useI18n()
  createComputed(() => {
    const [one, other] = [plural("ui.file.unchanged", 1), t("ui.file.unchanged.other", { count: "#" })]
    // Setting them redraws every view of the page.
    if (translatedInto === other) return
    translatedInto = other
    i18n.set({
      locale: locale(),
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
