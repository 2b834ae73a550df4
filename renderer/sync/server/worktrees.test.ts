import { createRoot } from "solid-js"
import { afterEach, expect, test, vi } from "vitest"
import { createEmitter } from "#renderer/sync/server/event/emitter.ts"
import type { ServerEvent } from "#renderer/sync/server/event/event.ts"
import { createWorktrees } from "#renderer/sync/server/worktrees.ts"

afterEach(() => void vi.useRealTimers())

test("after missed events, the list of worktrees decides which ones were created", async () => {
  vi.useFakeTimers()
  const event = createEmitter<Record<string, ServerEvent>>()
  const list = vi.fn(async (_root: string) => ["/w/甲"])
  const worktrees = createRoot(() => createWorktrees(event, list))
  for (const directory of ["/w/甲", "/w/乙"]) await worktrees.create("/论文", async () => ({ directory }))
  expect(["/w/甲/", "/w/乙"].map(worktrees.busy)).toEqual([true, true])

  event.emit("global", { id: "1", type: "server.connected", properties: {} })
  const outcomes = Promise.all(["/w/甲", "/w/乙"].map(worktrees.outcome))
  await vi.advanceTimersByTimeAsync(3000)
  expect(await outcomes).toMatchObject([{ status: "ready" }, { status: "failed" }])
  expect([list.mock.calls, worktrees.busy("/w/甲")]).toEqual([[["/论文"]], false])
})
