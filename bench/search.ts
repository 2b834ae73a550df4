/*
 * Times ripgrep as a process of its own, from its start until it has ended and its output is
 * closed, in a new project or in a given folder.
 */
import { spawn } from "node:child_process"
import { once } from "node:events"
import { rgPath } from "@vscode/ripgrep"
import { Effect } from "effect"
import { projectOf, type Side } from "#bench/side.ts"

/** Runs ripgrep alone, and reads its output. */
export const ripgrep = (files: number, ...args: readonly string[]): Side =>
  Effect.flatMap(projectOf(files), (cwd) => ripgrepIn(cwd, ...args))

export const ripgrepIn = (cwd: string, ...args: readonly string[]): Side =>
  Effect.succeed(
    Effect.promise(async () => {
      const start = performance.now()
      const child = spawn(rgPath, args, { cwd, stdio: ["ignore", "pipe", "inherit"] })
      // Reads the output and drops it. Otherwise a full pipe would stop ripgrep, and "close" would
      // never come.
      child.stdout.resume()
      await once(child, "close")
      return performance.now() - start
    })
  )
