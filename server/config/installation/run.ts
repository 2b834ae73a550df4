import { Effect } from "effect"
import { Process, type RunOptions } from "#server/runtime/process/process.ts"

/** The command's whole output; a program that can't be started counts as one that has exited with 1. */
export const run = (command: ReadonlyArray<string>, options?: RunOptions) =>
  Effect.promise(() => Process.text(command, { ...options, nothrow: true }))
