// What the benchmarks share.

import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { Effect, type Scope } from "effect"
import type { TestServer } from "#test/server.ts"

/** One side of a comparison. It prepares what it needs, and then returns one figure for each run. */
export type Side = Effect.Effect<Effect.Effect<number>, never, Scope.Scope>

export interface Row {
  readonly work: string
  readonly unit: string
  readonly ours: Side
  readonly beside?: Side
  /** The name of the reference, if it isn't the bare server. */
  readonly referenceName?: string
  /** The number of runs, for work that takes long or always gives the same figure. */
  readonly runs?: number
}

/** A project under git with this many small text files, a hundred in each folder. Every hundredth is a table. */
export const projectOf = (count: number) =>
  Effect.acquireRelease(
    Effect.sync(() => {
      const root = realpathSync(mkdtempSync(join(tmpdir(), "quorvel-bench-")))
      for (const folder of [".git/objects", ".git/refs"]) mkdirSync(join(root, folder), { recursive: true })
      writeFileSync(join(root, ".git/HEAD"), "ref: refs/heads/main\n")
      for (let index = 0; index < count; index++) {
        const folder = join(root, `${Math.floor(index / 100)}`)
        if (index % 100 === 0) mkdirSync(folder)
        // All texts differ: git would store equal ones only once.
        const [ending, text] = index % 100 === 0 ? ["csv", `苍鹭,${index}\n`] : ["txt", `观察记录 ${index}\n第二行\n`]
        writeFileSync(join(folder, `${index}.${ending}`), text)
      }
      return root
    }),
    (root) => Effect.sync(() => rmSync(root, { recursive: true, force: true }))
  )

export const median = (figures: readonly number[]) =>
  figures.toSorted((one, other) => one - other)[figures.length >> 1]!

type Running = Pick<TestServer, "process">

/** The memory of the server's process in MiB: the current value, or the peak. */
export function memoryOf({ process }: Running, which: "VmRSS" | "VmHWM") {
  const status = readFileSync(`/proc/${process().pid}/status`, "utf8")
  return Number(new RegExp(`${which}:\\s+(\\d+)`).exec(status)?.[1]) / 1024
}

/** The processor time of the server's process in milliseconds. The system counts hundredths of a second. */
export function cpuTimeOf({ process }: Running) {
  const fields = readFileSync(`/proc/${process().pid}/stat`, "utf8")
    .replace(/^.*\) /s, "")
    .split(" ")
  return (Number(fields[11]) + Number(fields[12])) * 10
}
