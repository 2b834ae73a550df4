/*
 * Tests the cache of file contents with fake reads, so that the tests decide what a read returns
 * and when. open() builds a cache under its own Solid root, and the tests then call load, get,
 * refreshAll and dispose on it. Caches can evict each other's contents only if they are given the
 * same budget.
 */
import { createMemo, createRoot, createSignal } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import type { FileContent } from "#common/records/file.ts"
import { createContentBudget } from "#renderer/state/file/budget.ts"
import { createFileContents } from "#renderer/state/file/contents.ts"

const text = (content: string): FileContent => ({ type: "text", content })

/**
 * The root gives onCleanup an owner, so dispose() has the effect of leaving the directory. It also
 * runs when the test ends.
 */
function open(read: (path: string) => Promise<FileContent>, budget = createContentBudget()) {
  const onError = vi.fn()
  return createRoot((dispose) => {
    onTestFinished(dispose)
    return { ...createFileContents({ read, budget, describe: String, onError }), onError, dispose }
  })
}

test("changes during a read cause one more read, which gets the latest text", async () => {
  const first = Promise.withResolvers<FileContent>()
  const read = vi.fn(async () => text("新")).mockReturnValueOnce(first.promise)
  const files = open(read)
  const loads = [files.load("a.md"), ...Array.from({ length: 50 }, () => files.load("a.md", true))]
  first.resolve(text("旧"))
  await Promise.all(loads)
  expect(files.get("a.md")?.content?.content).toBe("新")
  expect(read).toHaveBeenCalledTimes(2)
})

test("two projects share the memory limit but not their files, and the least recently used file is evicted first", async () => {
  // Two entries or 100 bytes. A text like "一" counts as 2 bytes.
  const budget = createContentBudget(2, 100)
  const one = open(async (path) => text(path === "big" ? "x".repeat(500) : "一"), budget)
  const two = open(async () => text("二"), budget)
  await one.load("README.md")
  await two.load("README.md")
  // Marks this file as used, which leaves the README of the other project as the oldest when a
  // third entry is added.
  one.get("README.md")
  await one.load("constructor")
  expect(two.get("README.md")).toEqual({ path: "README.md", name: "README.md", loading: false, loaded: false })
  expect([one.get("README.md")?.content, one.get("constructor")?.loaded]).toEqual([text("一"), true])

  // 500 characters count as 1000 bytes, so both older entries are evicted. The added one stays,
  // although it exceeds the limit alone.
  await one.load("big")
  expect(["README.md", "constructor", "big"].map((path) => one.get(path)?.loaded)).toEqual([false, false, true])
})

test("a changed file is read again at once if it is shown, otherwise when it is shown next", async () => {
  const read = vi.fn(async (path: string) => text(`${path} ${read.mock.calls.length}`))
  const files = open(read)
  const [shown, setShown] = createSignal("图.csv")
  // The memo is a listener, so get() counts it as a follower of the shown file.
  const view = createRoot(() => createMemo(() => files.get(shown())?.content?.content))
  await Promise.all([files.load("图.csv"), files.load("数据.csv")])
  // Only "图.csv" is followed, so this causes the third read. The content of "数据.csv" is just
  // dropped.
  files.refreshAll()
  await expect.poll(view).toBe("图.csv 3")
  expect(read).toHaveBeenCalledTimes(3)

  setShown("数据.csv")
  expect(view()).toBeUndefined()
  await files.load("数据.csv")
  expect(view()).toBe("数据.csv 4")
})

test("an error is reported and the file can be loaded again, but nothing is reported after the directory was left", async () => {
  const read = vi.fn<() => Promise<FileContent>>().mockRejectedValue("断开")
  const files = open(read)
  await files.load("a.md")
  expect(files.get("a.md")).toMatchObject({ loading: false, error: "断开" })

  const late = files.load("a.md")
  expect(files.get("a.md")?.error).toBeUndefined()
  files.dispose()
  await late
  expect(files.onError).toHaveBeenCalledOnce()
})
