/*
 * Gathers the rows of the window benchmarks into one list. The rows for the start, the idle state,
 * the burst of events and the markdown view are put together here from measurements, some with a
 * second one beside them for comparison. The remaining rows come finished from the files that
 * measure them and are spread in, so an empty list, such as that of the PDF rows without TeX, adds
 * nothing. The measurements combined here are effects: building the list opens no window or page
 * for them.
 */
import { Effect } from "effect"
import type { Row, Side } from "#bench/side.ts"
import { codeRows } from "#bench/window/code.ts"
import { compilingRows } from "#bench/window/compiling.ts"
import { burstOfEvents } from "#bench/window/events.ts"
import { fileTreeRows } from "#bench/window/files.ts"
import { importRows } from "#bench/window/import.ts"
import { emptyPage } from "#bench/window/page.ts"
import { paletteRows } from "#bench/window/palette.ts"
import { pdfRows } from "#bench/window/pdf.ts"
import { researchRows } from "#bench/window/research.ts"
import { reviewRows } from "#bench/window/review.ts"
import { sidebarRows } from "#bench/window/sidebar.ts"
import { cpuAtRest, emptyApp, firstScripts, serversAndPageLoads, startUntilKeys } from "#bench/window/start.ts"
import { terminalRows } from "#bench/window/terminal.ts"
import { timelineRows } from "#bench/window/timeline.ts"
import { typingRows } from "#bench/window/typing.ts"

const referenceName = "empty window"

/** The time in milliseconds that the markdown view needs for a delta, after this many sections of 700 bytes with a formula each. */
const deltaAfter = (sections: number): Side =>
  Effect.gen(function* () {
    // Each side gets a page of its own, so the long answer and the short one don't influence each
    // other.
    const page = yield* emptyPage
    const measure = `import("/test/streamed-answer.tsx").then(({ measureDelta }) => measureDelta(${sections}))`
    return Effect.promise(() => page.evaluate<number>(measure))
  })

/**
 * The burst has ten steps of 100 events: 92 deltas, four updates of parts, two of the message and
 * two of the status. The question and the title make it 1,002. For markdown, 300 sections of 700
 * bytes are 210 kB, compared with a single section.
 */
export const windowRows: readonly Row[] = [
  {
    work: "window: signed-in start until it takes keys",
    unit: "ms",
    ours: startUntilKeys(),
    beside: startUntilKeys(emptyApp),
    referenceName
  },
  { work: "window: signed-in start, servers and page loads", unit: "", ours: serversAndPageLoads, runs: 1 },
  { work: "window: scripts of the first screen", unit: "kB", ours: firstScripts(), runs: 1 },
  {
    work: "window: CPU at rest",
    unit: "%",
    ours: cpuAtRest(20),
    beside: cpuAtRest(20, emptyApp),
    referenceName,
    runs: 1
  },
  { work: "window: 1,000 events until shown", unit: "ms", ours: burstOfEvents("whole") },
  { work: "window: 1,000 events, longest task", unit: "ms", ours: burstOfEvents("longestTask") },
  {
    work: "markdown: last delta of 200 kB",
    unit: "ms",
    ours: deltaAfter(300),
    beside: deltaAfter(1),
    referenceName: "its first"
  },
  ...codeRows,
  ...typingRows,
  ...compilingRows,
  ...importRows,
  ...terminalRows,
  ...timelineRows,
  ...reviewRows,
  ...pdfRows,
  ...fileTreeRows,
  ...paletteRows,
  ...sidebarRows,
  ...researchRows
]
