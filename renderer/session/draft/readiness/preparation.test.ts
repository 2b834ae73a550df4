/*
 * Drives the preparation of a conversation with fake steps and a fake clock, and compares the
 * sequence of reported phases. It covers shared runs, the lifetime of a connection check, failure
 * codes, retries and late answers. The last test checks the cache that drafts share, which works
 * separately from the check remembered inside one preparation.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { createDraftConnectionCache } from "#renderer/session/draft/readiness/connection.ts"
import {
  type ConnectionCheck,
  createSessionPreparation,
  type PreparationOptions
} from "#renderer/session/draft/readiness/preparation.ts"

// Both the time limit and the age of a connection check follow this clock, so time passes only
// when a test advances it.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function setUp(options: Partial<PreparationOptions> = {}) {
  const reports: string[] = []
  const commit = vi.fn<PreparationOptions["commit"]>(async () => {})
  const preparation = createSessionPreparation({
    scope: () => "林",
    check: async () => ({ ok: true }),
    prepare: async (_id, directory) => directory ?? "/新建",
    commit,
    update: (phase, failure) => reports.push(failure ? `${phase}:${failure}` : phase),
    ...options
  })
  // Reading the reports also empties them, so each expectation sees just the phases since the last
  // one.
  return { ...preparation, commit, reports: () => reports.splice(0) }
}

test("concurrent callers share one run, and a successful connection check is valid for a minute", async () => {
  const { run, reports, commit } = setUp()
  const first = run("/论文")
  // The second directory is ignored, because a running preparation returns its existing promise.
  expect(run("/基金")).toBe(first)
  await first
  expect(reports()).toEqual(["connecting", "preparing", "opening", "idle"])
  expect(commit.mock.calls.map(([directory]) => directory)).toEqual(["/论文"])

  vi.advanceTimersByTime(59_000)
  await run()
  expect(reports()[0]).toBe("preparing")
  // The check is now exactly 60,000 ms old, which no longer counts as fresh. The run at 59,000 ms
  // didn't renew it, as it made no check.
  vi.advanceTimersByTime(1000)
  await run()
  expect(reports()[0]).toBe("connecting")
})

test.for<[string, ConnectionCheck, string]>([
  ["a known code", async () => ({ ok: false, code: "locked" }), "idle:locked"],
  ["an unknown code", async () => ({ ok: false, code: "unavailable" }), "idle:service"],
  ["an error with a code", () => Promise.reject(Object.assign(new Error(), { code: "login" })), "idle:login"],
  ["a thrown text", () => Promise.reject("no"), "idle:service"]
])("a check that fails with %s", async ([, check, last]) => {
  const { run, reports } = setUp({ check })
  await run()
  expect(reports()).toEqual(["connecting", last])
})

test("a retry checks the connection again, and reuses the directory that was already created", async () => {
  const prepare = vi.fn<PreparationOptions["prepare"]>(async (_id, directory) => directory ?? "/新建")
  const { run, retry, reports, commit } = setUp({ prepare })
  commit.mockRejectedValueOnce(new Error("no"))
  await run()
  expect(reports().at(-1)).toBe("idle:service")
  await retry()
  expect(reports()).toEqual(["connecting", "preparing", "opening", "idle"])
  // The id and the directory must match those of the first run. The third argument is left out
  // because each run has its own signal.
  expect(prepare.mock.calls[1]?.slice(0, 2)).toEqual([prepare.mock.calls[0]?.[0], "/新建"])
})

test.for([
  ["time limit", "idle:timeout"],
  ["cancel", "idle"],
  ["change of account", "idle"]
])("a response that arrives after a %s is ignored", async ([cause, last]) => {
  const answer = Promise.withResolvers<string>()
  let account = "林"
  const { run, cancel, reports, commit } = setUp({ scope: () => account, prepare: () => answer.promise })
  const ended = run()
  // One millisecond is enough to get past the connection check and leave the run waiting for the
  // directory.
  await vi.advanceTimersByTimeAsync(cause === "time limit" ? 30_000 : 1)
  if (cause === "cancel") cancel()
  // Nothing aborts the run here. The change is noticed when the answer arrives, so waiting for the
  // end before answering would hang.
  if (cause === "change of account") account = "陈"
  else await ended
  answer.resolve("/论文")
  await vi.runAllTimersAsync()
  expect(reports()).toEqual(["connecting", "preparing", last])
  expect(commit).not.toHaveBeenCalled()
})

test("drafts share one connection check, except one for another account or from before the cache was cleared", async () => {
  const connect = createDraftConnectionCache()
  const check = vi.fn<ConnectionCheck>(async () => ({ ok: true }))
  await Promise.all([connect("林", check), connect("林", check)])
  await connect("林", check)
  expect(check).toHaveBeenCalledTimes(1)

  // A new account replaces the cached entry, which makes this the second check. After `clear`, its
  // late success stays in the discarded entry, and the next call makes the third.
  const early = connect("陈", check)
  connect.clear()
  await early
  await connect("陈", check)
  expect(check).toHaveBeenCalledTimes(3)
})
