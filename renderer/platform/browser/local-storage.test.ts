import { afterEach, beforeEach, expect, test } from "vitest"
import { GLOBAL_STORAGE } from "#common/page-store/store-name.ts"
import { createLocalStores } from "#renderer/platform/browser/local-storage.ts"

// Chromium's storage holds 5 Mi characters. Session storage is as large as local storage, and other tests don't use it.
const million = (count: number) => "x".repeat(count * 1_000_000)
const names = () =>
  Object.keys(sessionStorage)
    .filter((name) => /^(kestrune|foreign)/.test(name))
    .sort()
const open = () => createLocalStores(() => sessionStorage)(GLOBAL_STORAGE)

beforeEach(() => {
  sessionStorage.setItem("foreign", million(2))
  sessionStorage.setItem("kestrune.a:large", million(1.5))
  sessionStorage.setItem("kestrune.a:small", million(1))
  sessionStorage.setItem(`${GLOBAL_STORAGE}:k`, "before")
})
afterEach(() => names().forEach((name) => sessionStorage.removeItem(name)))

test("a full storage evicts the largest of our own items", async () => {
  await open().setItem("k", million(1))
  expect(names()).toEqual(["foreign", "kestrune.a:small", `${GLOBAL_STORAGE}:k`])
})

test("a text that is too large evicts nothing, and is kept in memory", async () => {
  const store = open()
  const before = names()
  await store.setItem("k", million(4))
  expect([names(), sessionStorage.getItem(`${GLOBAL_STORAGE}:k`)]).toEqual([before, "before"])
  expect((await store.getItem("k"))?.length).toBe(4_000_000)
})

test("if storage is denied, the page still reads what it has written", async () => {
  const store = createLocalStores(() => {
    throw new DOMException("Denied", "SecurityError")
  })()
  expect(await store.getItem("k")).toBeNull()
  await store.changeItem("k", { base: "{}", next: '{"x":1}' })
  expect(await store.getItem("k")).toBe('{"x":1}')
  await store.removeItem("k")
  expect(await store.getItem("k")).toBeNull()
})
