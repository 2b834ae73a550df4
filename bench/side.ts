// What the measurements have in common.

import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { Effect, type Scope } from "effect"
import type { TestServer } from "#test/server.ts"

/** One side of a comparison: it prepares what it needs, and then gives one figure each time it is run. */
export type Side = Effect.Effect<Effect.Effect<number>, never, Scope.Scope>

export interface Row {
  readonly work: string
  readonly unit: string
  readonly ours: Side
  readonly beside?: Side
  /** What stands beside it, where that is not the bare server. */
  readonly name?: string
  /** For work that takes long, or always gives the same figure. */
  readonly runs?: number
}

/** A project under git with so many small texts, a hundred in each folder; every hundredth is a table. */
export const projectOf = (count: number) =>
  Effect.acquireRelease(
    Effect.sync(() => {
      const root = realpathSync(mkdtempSync(join(tmpdir(), "quorvel-bench-")))
      for (const folder of [".git/objects", ".git/refs"]) mkdirSync(join(root, folder), { recursive: true })
      writeFileSync(join(root, ".git/HEAD"), "ref: refs/heads/main\n")
      for (let index = 0; index < count; index++) {
        const folder = join(root, `${Math.floor(index / 100)}`)
        if (index % 100 === 0) mkdirSync(folder)
        const [ending, text] = index % 100 === 0 ? ["csv", `苍鹭,${index}\n`] : ["txt", "观察记录\n第二行\n"]
        writeFileSync(join(folder, `${index}.${ending}`), text)
      }
      return root
    }),
    (root) => Effect.sync(() => rmSync(root, { recursive: true, force: true }))
  )

export const median = (figures: readonly number[]) =>
  figures.toSorted((one, other) => one - other)[figures.length >> 1]!

type Running = Pick<TestServer, "process">

/** In MiB: what the process holds in memory, or has held at most. */
export function memoryOf({ process }: Running, which: "VmRSS" | "VmHWM") {
  const status = readFileSync(`/proc/${process().pid}/status`, "utf8")
  return Number(new RegExp(`${which}:\\s+(\\d+)`).exec(status)?.[1]) / 1024
}

/** In milliseconds; the system counts hundredths of a second. */
export function cpuTimeOf({ process }: Running) {
  const fields = readFileSync(`/proc/${process().pid}/stat`, "utf8")
    .replace(/^.*\) /s, "")
    .split(" ")
  return (Number(fields[11]) + Number(fields[12])) * 10
}
