/*
 * Checks that store names are stable and distinct, and that other file names are rejected.
 */
import { expect, test } from "vitest"
import { isPageStoreName, storeKind, storeName } from "#common/page-store/store-name.ts"

test("any path or id gives a short file name that `storeKind` recognises and that never changes between releases", () => {
  // The literal hash pins the algorithm, since another one would no longer find existing stores.
  expect(storeName("window", "a")).toBe("kestrune.window.af63dc4c8601ec8c.dat")
  expect(storeKind(storeName("workspace", "local", "/论文:".repeat(200)))).toBe("workspace")
  // Holds because the parts are joined with a separator before hashing.
  expect(storeName("session", "a", "bc")).not.toBe(storeName("session", "ab", "c"))
})

test.each([
  "kestrune.settings",
  "drafts.sqlite",
  "../kestrune.global.dat",
  "kestrune.draft.af63dc4c8601ec8c.dat",
  "kestrune.window.af63dc4c8601ec8c.dat\n"
])("%j is no store of the pages", (name) => expect(isPageStoreName(name)).toBe(false))
