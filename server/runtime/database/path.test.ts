/*
 * Checks which database file results from each mix of channel, setting and shared flag.
 */
import { resolve } from "node:path"
import { expect, it } from "vitest"
import { databasePath } from "#server/runtime/database/path.ts"

it.each([
  ["latest", "", false, "/data/kestrune.db"],
  ["beta", undefined, false, "/data/kestrune.db"],
  ["dev/feature x", undefined, false, "/data/kestrune-dev-feature-x.db"],
  ["dev", undefined, true, "/data/kestrune.db"],
  ["dev", ":memory:", false, ":memory:"],
  ["dev", "sub/x.db", false, "/data/sub/x.db"],
  ["dev", "/papers/x.db", false, "/papers/x.db"]
])("channel %j with setting %j, shared %j: %s", (channel, chosen, isShared, file) => {
  // Resolving both sides lets the expected paths match on Windows too, where `join` writes
  // backslashes and `resolve` adds a drive.
  expect(resolve(databasePath("/data", channel, isShared, chosen))).toBe(resolve(file))
})
