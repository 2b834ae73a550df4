/*
 * Expects work that fails twice to succeed at the third attempt for `EPERM` on Windows, and to
 * fail after one attempt for `ENOENT` or on Linux.
 */
import { expect, test } from "vitest"
import { whenReleased } from "./held.ts"

test.for<[string, NodeJS.Platform, string]>([
  ["EPERM", "win32", "done after 3"],
  ["ENOENT", "win32", "ENOENT after 1"],
  ["EPERM", "linux", "EPERM after 1"]
])("%s on %s, twice: %s", async ([code, platform, outcome]) => {
  let attempts = 0
  const work = async () => {
    if (++attempts <= 2) throw Object.assign(new Error(code), { code })
    return "done"
  }
  const result = await whenReleased(work, platform).catch(({ message }: Error) => message)
  expect(`${result} after ${attempts}`).toBe(outcome)
})
