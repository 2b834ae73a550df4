import { createComputed, createRoot, createSignal, onCleanup } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import { createDirectoryStores, DIR_IDLE_TTL_MS, MAX_DIR_STORES } from "#renderer/sync/directory/stores.ts"

function setUp() {
  vi.useFakeTimers({ toFake: ["Date"] })
  onTestFinished(() => void vi.useRealTimers())
  const ended: string[] = []
  const stores = createRoot(() =>
    createDirectoryStores((key, hold) => {
      onCleanup(() => ended.push(key))
      return { hold }
    })
  )
  return { stores, ended, pass: (ms: number) => vi.setSystemTime(Date.now() + ms) }
}

test("beyond the limit, the least recently used stores are evicted, but not if a view or a load uses them", () => {
  const { stores, ended, pass } = setUp()
  createRoot(() => stores.child("/0"))
  void stores.peek("/1").hold(new Promise(() => {}))
  for (let index = 2; index < MAX_DIR_STORES + 2; index++) {
    pass(1)
    stores.peek(index === 10 ? "/2/" : "/0")
    stores.peek(`/${index}`)
  }
  expect(ended).toEqual(["/3", "/4"])
})

test("an idle store is evicted, but not between two runs of a computation that uses it", () => {
  const { stores, ended, pass } = setUp()
  const [version, setVersion] = createSignal(0)
  const release = createRoot((dispose) => {
    createComputed(() => [version(), stores.child("/a"), stores.child("/b"), stores.child("/b")])
    return dispose
  })
  pass(DIR_IDLE_TTL_MS)
  setVersion(1)
  expect(ended).toEqual([])
  release()
  pass(DIR_IDLE_TTL_MS)
  stores.peek("/a")
  expect(ended).toEqual(["/b"])
})
