import type { Row } from "../side.ts"
import { codeRows } from "./code.ts"
import { compilingRows } from "./compiling.ts"
import { burstOfEvents } from "./events.ts"
import { fileTreeRows } from "./files.ts"
import { importRows } from "./import.ts"
import { latexTypingRow } from "./latex-typing.ts"
import { deltaAfter } from "./markdown.ts"
import { paletteRows } from "./palette.ts"
import { pdfRows } from "./pdf.ts"
import { researchRows } from "./research.ts"
import { reviewRows } from "./review.ts"
import { sidebarRows } from "./sidebar.ts"
import { cpuAtRest, emptyApp, firstScripts, serversAndPageLoads, startUntilKeys } from "./start.ts"
import { terminalRows } from "./terminal.ts"
import { timelineRows } from "./timeline.ts"
import { keyInBareElement, keyWhileStreaming } from "./typing.ts"

const name = "empty window"

export const windowRows: ReadonlyArray<Row> = [
  {
    work: "window: signed-in start until it takes keys",
    unit: "ms",
    ours: startUntilKeys(),
    beside: startUntilKeys(emptyApp),
    name
  },
  { work: "window: signed-in start, servers and page loads", unit: "", ours: serversAndPageLoads, runs: 1 },
  { work: "window: scripts of the first screen", unit: "kB", ours: firstScripts(), runs: 1 },
  {
    work: "window: CPU at rest for a minute",
    unit: "%",
    ours: cpuAtRest(60),
    beside: cpuAtRest(60, emptyApp),
    name,
    runs: 1
  },
  { work: "window: 1,000 events until shown", unit: "ms", ours: burstOfEvents("whole") },
  { work: "window: 1,000 events, longest task", unit: "ms", ours: burstOfEvents("longestTask") },
  {
    work: "composer: key to paint while streaming, p95",
    unit: "ms",
    ours: keyWhileStreaming,
    beside: keyInBareElement,
    name: "bare editable",
    runs: 1
  },
  {
    work: "markdown: last delta of 200 kB",
    unit: "ms",
    ours: deltaAfter(300),
    beside: deltaAfter(1),
    name: "its first"
  },
  ...codeRows,
  latexTypingRow,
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
