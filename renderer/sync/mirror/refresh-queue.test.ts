/*
 * Runs the queue with reloads that end only when the test settles them, so the keys of the map
 * show which reloads each pass has started.
 */
import { expect, test } from "vitest"
import { createRefreshQueue } from "#renderer/sync/mirror/refresh-queue.ts"
import { flushPromises } from "#renderer/test/session-store.ts"

test("the server is reloaded first, then each directory once, two at a time, even if one fails", async () => {
  const running = new Map<string, PromiseWithResolvers<void>>()
  const reload = (name: string) => running.set(name, Promise.withResolvers()).get(name)!.promise
  const queue = createRefreshQueue({ server: () => reload("server"), directory: reload })
  for (const key of ["a", "b", "a", "c"]) queue.push(key)
  queue.refresh()

  for (const pass of [["server"], ["a", "b"], ["c"], []]) {
    await flushPromises()
    expect([...running.keys()]).toEqual(pass)
    // The failure of "a" must not keep "c" from starting in the next pass.
    for (const [name, load] of running) (name === "a" ? load.reject : load.resolve)()
    running.clear()
  }
})
