// Benchmarks of what must stay fast, each beside a reference that can hardly be faster. They print a report.
//
//   npm run bench -- [--only WORD] [--runs NUMBER]
//   npm run docs:figures   measures what docs/figures.md shows, and writes it there

import { join } from "node:path"
import { fileURLToPath } from "node:url"
import { parseArgs } from "node:util"
import { Cause, Effect, Exit } from "effect"
import { compileRows } from "#bench/compile.ts"
import { listSessions, newestMessages, promptAfter } from "#bench/conversation.ts"
import { eventToLast } from "#bench/event.ts"
import { documentedRows, type Result, writeFigures } from "#bench/figures.ts"
import { copy, firstCommand } from "#bench/first-command.ts"
import { knowledgeRows } from "#bench/knowledge.ts"
import { throughClient, throughSplitter, throughToolkit } from "#bench/model-client.ts"
import { newFiles, newFilesAlone, revert, revertAfter, rewrite } from "#bench/revert.ts"
import { scriptRows } from "#bench/script.ts"
import { ripgrep } from "#bench/search.ts"
import { median, type Row } from "#bench/side.ts"
import { catchUp } from "#bench/sync.ts"
import {
  cat,
  coldTurn,
  delta,
  eventsOfTurn,
  firstDelta,
  firstSteps,
  memoryAtRest,
  memoryOfColdTurn,
  secondToolStep,
  shell,
  toolStep
} from "#bench/turn.ts"
import { windowRows } from "#bench/window/rows.ts"
import { buildChanged } from "#scripts/build/build.ts"

/**
 * Derived from the place of this module, so the benchmarks can be started from any directory.
 */
const root = fileURLToPath(new URL("..", import.meta.url))
const server = join(root, "dist/main.js")
const bare = join(root, "bench/bare.mjs")

/**
 * The sides are effects, which only describe their work. Building this list starts no server; that
 * happens when measure runs a row. The report follows the order of the list.
 */
const rows: readonly Row[] = [
  { work: "cold turn: start to first request", unit: "ms", ours: coldTurn(server), beside: coldTurn(bare) },
  { work: "tool step: reply to next request", unit: "ms", ours: toolStep(server), beside: toolStep(bare) },
  {
    work: "second runtime: tool step",
    unit: "ms",
    ours: secondToolStep(server),
    beside: toolStep(server),
    referenceName: "first runtime"
  },
  { work: "first ten steps: read", unit: "ms", ours: firstSteps(server, "step"), beside: firstSteps(bare, "step") },
  ...(
    [
      ["step", "one", "ms"],
      ["peak", "peak memory", "MiB"],
      ["cpu", "CPU", "ms"]
    ] as const
  ).map(([figure, what, unit]) => ({
    work: `first ten commands: ${what}`,
    unit,
    ours: firstSteps(server, figure, cat),
    beside: firstSteps(bare, figure, cat),
    runs: 3
  })),
  ...[1000, 100_000].flatMap((files) =>
    [{ tool: "read" }, { tool: "cat", call: cat }, { tool: "sh", call: shell }].map(({ tool, ...options }) => ({
      work: `snapshots: ${tool} among ${files.toLocaleString("en")} files`,
      unit: "ms",
      ours: toolStep(server, { ...options, files }),
      beside: toolStep(server, { ...options, files, config: { snapshot: false } }),
      referenceName: "without"
    }))
  ),
  {
    work: "events of 80 steps beside a table",
    unit: "MiB",
    ours: eventsOfTurn(server, 80),
    beside: eventsOfTurn(server, 8),
    referenceName: "of 8 steps",
    runs: 1
  },
  ...[
    { what: "300 photos", count: 300, bytes: 1_900_000, ending: "jpg" },
    // More than is stored for undo. The thesis must be among it.
    { what: "30,000 pages", count: 30_000, bytes: 80_000, ending: "html" }
  ].map(({ what, ...data }) => ({
    work: `first command beside ${what}`,
    unit: "ms",
    ours: firstCommand(server, data),
    beside: copy(data),
    referenceName: "copying them",
    runs: 1
  })),
  {
    work: "revert of 500 files",
    unit: "ms",
    ours: revert(server, 500),
    beside: rewrite(500),
    referenceName: "writing them"
  },
  ...(["turn", "revert"] as const).map((figure) => ({
    work: `${figure} of 10,000 new files`,
    unit: "ms",
    ours: newFiles(server, 10_000, figure),
    beside: newFilesAlone(10_000, figure),
    referenceName: figure === "turn" ? "the command alone" : "moving them",
    runs: 1
  })),
  {
    work: "revert after 20,000 messages",
    unit: "ms",
    ours: revertAfter(server, 20_000),
    beside: revertAfter(server, 100),
    referenceName: "after 100"
  },
  { work: "one of 20,000 deltas: CPU", unit: "µs", ours: delta(server), beside: delta(bare) },
  ...(
    [
      ["cpu", "CPU", "µs"],
      ["peak", "peak memory", "MiB"]
    ] as const
  ).map(([figure, what, unit]) => ({
    work: `first 20,000 deltas: ${what}`,
    unit,
    ours: firstDelta(server, figure),
    beside: firstDelta(bare, figure),
    runs: 3
  })),
  ...(["burst", "trickle"] as const).flatMap((pace) => {
    // Both rows have the same name and differ in their reference. The client is measured again for
    // each, so that it alternates with the side it is compared to.
    const row = { work: `client, delta of a ${pace}: CPU`, unit: "µs", ours: throughClient(pace) }
    return [
      { ...row, beside: throughToolkit(pace), referenceName: "toolkit" },
      { ...row, beside: throughSplitter(pace), referenceName: "line splitter" }
    ]
  }),
  { work: "memory at rest", unit: "MiB", ours: memoryAtRest(server), beside: memoryAtRest(bare), runs: 3 },
  { work: "memory: peak of a cold turn", unit: "MiB", ours: memoryOfColdTurn(server), beside: memoryOfColdTurn(bare) },
  { work: "GET /session, 50 sessions", unit: "/s", ours: listSessions(server), beside: listSessions(bare) },
  ...[1, 100, 1000].map((count) => ({
    work: `event to the last of ${count} clients`,
    unit: "ms",
    ours: eventToLast(server, count),
    beside: eventToLast(bare, count)
  })),
  {
    work: "another server's 10,000 events",
    unit: "ms",
    ours: catchUp(10_000),
    beside: catchUp(100),
    referenceName: "100 events"
  },
  {
    work: "newest 50 of 20,000 messages",
    unit: "ms",
    ours: newestMessages(server, 20_000),
    beside: newestMessages(server, 100),
    referenceName: "of 100"
  },
  {
    work: "prompt after 20,000 messages",
    unit: "ms",
    ours: promptAfter(server, 20_000),
    beside: promptAfter(server, 100),
    referenceName: "after 100"
  },
  {
    work: "cold turn among 100,000 files",
    unit: "ms",
    ours: coldTurn(server, 100_000),
    beside: coldTurn(server, 100),
    referenceName: "among 100"
  },
  {
    // There is a single match, so that both sides look at every file: the tool stops after a hundred matches.
    work: "glob among 100,000 files",
    unit: "ms",
    ours: toolStep(server, {
      // Each step looks for another file, such as "50003.*" in step 3, so no two steps ask the
      // same question.
      call: (step) => ({ call: "glob", with: { pattern: `${50_000 + step}.*` } }),
      files: 100_000
    }),
    beside: ripgrep(100_000, "--files", "--glob=50000.*"),
    referenceName: "ripgrep"
  },
  {
    work: "grep among 100,000 files",
    unit: "ms",
    ours: toolStep(server, {
      call: (step) => ({ call: "grep", with: { pattern: `苍鹭,${50_000 + step * 100}` } }),
      files: 100_000
    }),
    beside: ripgrep(100_000, "--line-number", "苍鹭,50000", "."),
    referenceName: "ripgrep"
  },
  ...scriptRows(server),
  ...compileRows,
  ...knowledgeRows,
  ...windowRows
]

/**
 * Runs the two sides alternately, so that both are affected by the same disturbances. The first pair is only a warm-up.
 */
const measure = Effect.fnUntraced(function* ({ ours, beside }: Row, runs: number) {
  // A side has two stages. The outer effect, run here once, prepares servers and folders and
  // returns the inner effect, which gives one figure each time it runs. What was prepared lives
  // until the scope of measure closes, after the last run.
  const prepared = yield* Effect.all((beside ? [ours, beside] : [ours]).map(withinLimit))
  // The limit is applied a second time because the first one covers only the preparation. Each
  // figure gets its own four minutes.
  const sides = prepared.map(withinLimit)
  // Effects in a list run one after the other by default, which gives the order ours, beside,
  // ours, beside. Seven runs need eight pairs, because the first is dropped.
  const pairs = yield* Effect.forEach(Array.from({ length: runs + 1 }), () => Effect.all(sides))
  // Turns the pairs into one list for each side. From [9, 4], [5, 2], [6, 3] and [7, 2] the first
  // is left out, and the sides get 5, 6, 7 and 2, 3, 2. Without a reference there is only one
  // summary.
  return sides.map((_, side) => summarize(pairs.slice(1).map((pair) => pair[side]!))) as [Summary, Summary?]
}, Effect.scoped)

/** For the preparation of a side, and for each of its figures. The other rows shall not wait for one that hangs. */
const withinLimit = <Result, Needs>(work: Effect.Effect<Result, never, Needs>) =>
  Effect.timeoutOrElse(work, {
    duration: "4 minutes",
    // The error becomes a defect, so the sides keep a type without expected errors. It still ends
    // up in the exit of the row, where the loop below prints it and goes on.
    orElse: () => Effect.die(new Error("No result after four minutes"))
  })

type Summary = ReturnType<typeof summarize>

/**
 * The median hardly moves when a single run is disturbed; the smallest and largest figures show
 * how far the runs differ.
 */
const summarize = (figures: readonly number[]) => ({
  median: median(figures),
  min: Math.min(...figures),
  max: Math.max(...figures)
})

/**
 * Keeps about three digits: 3.14159 becomes "3.14", 47.31 becomes "47.3" and 812.4 becomes "812".
 */
const digits = (figure: number) => figure.toFixed(figure < 10 ? 2 : figure < 100 ? 1 : 0)
/**
 * The width of 26 is also that of the heading above this column, so both must be changed together.
 */
const formatSummary = ({ median, min, max }: Summary) =>
  `${digits(median).padStart(7)} (${digits(min)} to ${digits(max)})`.padEnd(26)

// Must come before the first row, because the servers are started from the built file in dist.
await buildChanged()

const { only, runs, write } = parseArgs({
  options: {
    only: { type: "string", default: "" },
    runs: { type: "string", default: "7" },
    write: { type: "boolean", default: false }
  }
}).values
/**
 * With --write the names must match exactly and --only has no effect. Otherwise a part of the name
 * is enough: "revert of" selects the reverts of 500 and of 10,000 files.
 */
const isWanted = ({ work }: Row) => (write ? documentedRows.includes(work) : work.includes(only))
/**
 * Gets only the rows that were measured to the end, so its length tells later whether one failed.
 */
const results: Result[] = []

console.log(`${"".padEnd(36)}  ratio  unit  ${"ours: median (range)".padEnd(26)} beside it`)
for (const row of rows.filter(isWanted)) {
  // The number of runs in a row takes precedence over --runs, which keeps slow rows at one or
  // three. The exit holds a failure as a value, so that the loop can continue.
  const exit = await Effect.runPromiseExit(measure(row, row.runs ?? Number(runs)))
  if (Exit.isFailure(exit)) {
    // Reduces the cause to a single error for the report. The row adds no result, and with --write
    // this leaves the document unchanged.
    console.log(`${row.work.padEnd(36)} ${Cause.squash(exit.cause)}`)
    continue
  }
  const [ours, beside] = exit.value
  results.push({ row, ours: ours.median, beside: beside?.median })
  // Above 1, our figure is the larger one, which is worse for times and memory but better for a
  // rate such as "/s". The column stays blank without a reference or if its median is 0, by which
  // one can't divide.
  const ratio = (beside?.median ? digits(ours.median / beside.median) : "").padStart(6)
  console.log(
    `${row.work.padEnd(36)} ${ratio}  ${row.unit.padEnd(4)}  ${formatSummary(ours)} ${beside ? formatSummary(beside) : ""} ${row.referenceName ?? ""}`
  )
}

// Ends the process explicitly, so that a handle that is still open can't keep it alive after the
// report.
if (!write) process.exit()
/**
 * The document is written completely or not at all, since writeFigures relies on a result for each
 * name.
 */
const isComplete = results.length === documentedRows.length
if (isComplete) writeFigures(results)
else console.log("docs/figures.md is unchanged, because some of its figures are missing.")
// The exit code 1 tells a calling script that the figures were not written.
process.exit(isComplete ? 0 : 1)
