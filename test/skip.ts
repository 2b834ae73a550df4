// Skips tests on Windows that need what it lacks. The report names the reason.

import { symlinkSync } from "node:fs"
import { TestRunner } from "vitest"

/** Skips the current test on Windows. */
export function skipWithout(what: string) {
  if (process.platform === "win32") TestRunner.getCurrentTest()?.context.skip(`needs ${what}`)
}

/** Creates a symbolic link. Few users of Windows may, so there it skips the test. Outside of a test, it does nothing. */
export function createLink(target: string, path: string) {
  skipWithout("links")
  if (process.platform !== "win32") symlinkSync(target, path)
}
