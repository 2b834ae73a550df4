/*
 * Drives the compile controller with a mocked compile service and a fake clock. The service keeps
 * its jobs in a list, and a test ends a job by changing its status there and letting enough time
 * pass for the next poll. Tabs opened on the same service share the job state of project "P", so
 * several tests watch through one tab what another has started. Polling, the typing delay and the
 * time limits run on faked timers, so nothing happens until a test lets time pass.
 */
import { createRoot, mergeProps } from "solid-js"
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest"
import type { LatexJob, LatexJobStatus } from "#common/latex/records.ts"
import { LOCAL_BACKEND } from "#common/product.ts"
import { createState } from "#renderer/kit/state.ts"
import { setWindowAccount } from "#renderer/latex/account.ts"
import {
  type CompileProps,
  type CompileSource,
  createLatexCompileController
} from "#renderer/latex/compile/compile-controller.ts"
import { emptyLatexCompileJob } from "#renderer/latex/compile/job.ts"
import type { CompileBridge } from "#renderer/latex/compile/jobs.ts"
import { createLatexEditorPreference } from "#renderer/latex/preference.ts"

const REFUSED = { ok: false, code: "network" } as const
const ok = <Value>(value: Value) => ({ ok: true as const, value })
/**
 * With 0 ms this still runs pending promise callbacks and timers that are already due, so tests
 * use it to let effects and answers settle.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

beforeEach(() => void vi.useFakeTimers())
// The account is global to the window, and one test changes it. Without the reset, later tests
// would start under that account.
afterEach(() => {
  vi.useRealTimers()
  setWindowAccount("")
})

function createService() {
  const rows: LatexJob[] = []
  // The id is built before the push, when the list is one shorter, so both templates agree: the
  // first job is "j1", created at "T0". The times are compared as strings, so the order holds for
  // up to ten jobs, as "T10" would sort before "T2".
  const add = (status: LatexJobStatus) =>
    `j${rows.push({ id: `j${rows.length + 1}`, status, created_at: `T${rows.length}` })}`
  const latex = vi.mockObject<CompileBridge>(
    {
      compile: async () => ok({ job_id: add("queued") }),
      // The copy keeps an earlier answer from changing when a test later sets a status in the
      // list. The project is ignored, so a job of any project is listed.
      status: async () => ok(structuredClone(rows)),
      // The second error has its line as a string, which the parser rejects. It has no message
      // either, so it doesn't appear among the unlocated errors.
      log: async (_, id) =>
        ok({
          log_text: `log of ${id}`,
          errors: [
            { file: "a.tex", line: 2 },
            { file: "a.tex", line: "3" }
          ]
        }),
      cancelCompile: async () => ok({ status: "cancelled" })
    },
    { spy: true }
  )
  // Ends the newest job unless an index is given. The two seconds cover one polling interval, so
  // the controller has noticed the end when this resolves.
  async function end(status: LatexJobStatus, index = -1) {
    rows.at(index)!.status = status
    await pass(2000)
  }
  return { latex, add, end }
}

function openTab({ latex }: ReturnType<typeof createService>, given: Partial<CompileProps> = {}) {
  // The defaults describe a tab in which nothing blocks a compile. A test passes or sets only what
  // it wants to differ.
  const initial = { projectID: "P", path: "main.tex", loading: false, saving: false, composing: false, dirty: false }
  const shown = { backend: LOCAL_BACKEND, active: true, deleting: false, reviewing: false }
  const [state, update] = createState({ ...initial, ...shown, ...given })
  const set = (change: Partial<typeof state>) => update((draft) => Object.assign(draft, change))
  // Saving succeeds but leaves "dirty" as it is, so a test that needs a stored text has to clear
  // it itself.
  const save = vi.fn(async () => true)
  const refreshPDF = vi.fn()
  const source: CompileSource = {
    state,
    setState() {},
    writable: () => true,
    dirty: () => state.dirty,
    save,
    refreshPDF
  }
  // The effects need an owner to be disposed with. Closing at the end of the test stops them from
  // reacting to later tests, and a test can also close a tab early.
  return createRoot((close) => {
    onTestFinished(close)
    return {
      ...createLatexCompileController(mergeProps(state, { bridge: { latex } }), source),
      set,
      save,
      refreshPDF,
      close
    }
  })
}

describe("a compile", () => {
  test("is submitted once for two tabs, and both load its PDF soon after it ends", async () => {
    const service = createService()
    const one = openTab(service)
    const other = openTab(service)
    // The first call occupies the shared job at once, even before anything is submitted, so the
    // second one finds it taken and returns false.
    expect(await Promise.all([one.compile(), other.compile()])).toEqual([true, false])
    expect(other.job()).toMatchObject({ id: "j1", status: "compiling" })
    await pass(500)
    // This isn't awaited yet, so that the mock and the start time below are in place before the
    // poll notices the end.
    const ended = service.end("success")
    // Returning the time makes the mock's first result the moment of the refresh.
    other.refreshPDF.mockImplementation(() => Date.now())
    const endedAt = Date.now()
    await ended
    expect(other.refreshPDF.mock.results[0]?.value - endedAt).toBeLessThanOrEqual(100)
    expect([one, other].map((tab) => tab.refreshPDF.mock.calls.length)).toEqual([1, 1])
    expect(vi.getTimerCount()).toBe(0)
  })

  test("in the cloud is polled every two seconds", async () => {
    const service = createService()
    const tab = openTab(service, { backend: "https://cloud.test" })
    await pass(0)
    // Forgets the calls from opening the tab, so that only the polls of the compile are counted.
    service.latex.status.mockClear()
    await tab.compile()
    await pass(9000)
    // Five calls in nine seconds fit a poll at the start and one every two seconds after it: at 0,
    // 2, 4, 6 and 8 seconds.
    expect(service.latex.status).toHaveBeenCalledTimes(5)
    await service.end("success")
    expect(tab.refreshPDF).toHaveBeenCalledOnce()
  })

  test("in another window updates the PDF here too", async () => {
    const service = createService()
    const tab = openTab(service)
    const other = new BroadcastChannel("quorvel:latex-compile")
    onTestFinished(() => other.close())
    // This job belongs to another project and must not cause a refresh. The next message is the
    // one that counts, which is why "j2" is expected.
    other.postMessage({ account: "", projectID: "Q", id: service.add("success") })
    other.postMessage({ account: "", projectID: "P", id: service.add("success") })
    // A broadcast doesn't arrive by the fake clock, so passing a fixed time would not be enough
    // here.
    await vi.waitFor(() => expect(tab.refreshPDF).toHaveBeenCalledOnce(), 60_000)
    expect(tab.job()).toMatchObject({ id: "", lastID: "j2", status: "success" })
  })

  test("that fails shows the errors of its log, and loading the log can be retried", async () => {
    const service = createService()
    const tab = openTab(service)
    service.latex.log.mockRejectedValueOnce(new Error("gone"))
    await tab.compile()
    await service.end("failed")
    expect(tab.job()).toMatchObject({ id: "", failure: "compile", logState: "failed" })
    tab.retryLog()
    await pass(0)
    expect(tab.job()).toMatchObject({ log: "log of j1", errors: [{ file: "a.tex", line: 2, message: "" }] })
    expect(tab.refreshPDF).not.toHaveBeenCalled()
  })

  test("ignores a log that arrives late from the previous compile", async () => {
    const service = createService()
    const late = Promise.withResolvers<ReturnType<typeof ok<string>>>()
    const tab = openTab(service)
    // Only the first request for a log hangs. It is answered after the second compile has begun,
    // when its text would overwrite the state of "j2".
    service.latex.log.mockReturnValueOnce(late.promise)
    await tab.compile()
    await service.end("failed")
    await tab.compile()
    late.resolve(ok("old"))
    await pass(0)
    expect(tab.job()).toMatchObject({ id: "j2", log: "", logState: "idle" })
  })

  test("shows no failure if saving fails, shows one if the service refuses, and ignores the lock after a review", async () => {
    const service = createService()
    const tab = openTab(service)
    tab.set({ dirty: true })
    tab.save.mockResolvedValueOnce(false)
    expect([await tab.compile(), tab.job().id, tab.job().failure]).toEqual([false, "", ""])
    expect(service.latex.compile).not.toHaveBeenCalled()
    service.latex.compile.mockResolvedValueOnce(REFUSED)
    expect([await tab.compile(), tab.job().failure]).toEqual([false, "submit"])
    service.latex.compile.mockResolvedValueOnce({ ok: false, code: "disk-full" })
    expect([await tab.compile(), tab.job().failure]).toEqual([false, "disk-full"])
    // The lock stops an ordinary compile, but not one after a review, which runs while the canvas
    // is still locked.
    tab.setLocked(true)
    expect(await tab.compile()).toBe(false)
    await tab.compileReviewed("论文.tex")
    expect(service.latex.compile).toHaveBeenLastCalledWith("P", "论文.tex")
  })

  test("follows as soon as a text is stored that could not be saved before, unless the user has cancelled it", async () => {
    const service = createService()
    const tab = openTab(service)
    tab.save.mockResolvedValue(false)
    for (const isCancelled of [true, false]) {
      tab.set({ dirty: true })
      tab.scheduleCompile()
      // The typing delay ends after 2.5 seconds and leads to one attempt to save. The rest of the
      // minute shows that a failed save isn't repeated by itself.
      await pass(60_000)
      if (isCancelled) await tab.cancel()
      expect([tab.save.mock.calls.length, service.latex.compile.mock.calls]).toEqual([isCancelled ? 1 : 2, []])
      // The text now counts as stored. Only the second round may compile, because cancelling has
      // cleared the wait for storage in the first.
      tab.set({ dirty: false })
      await pass(0)
    }
    await service.end("success")
    await pass(60_000)
    expect(service.latex.compile).toHaveBeenCalledOnce()
  })

  test("follows a review as soon as the running compile and an IME composition have ended", async () => {
    const service = createService()
    const tab = openTab(service)
    const started = () => service.latex.compile.mock.calls.length
    await tab.compile()
    await tab.compileReviewed()
    expect(started()).toBe(1)
    await service.end("success")
    expect(started()).toBe(2)
    await service.end("success")

    tab.set({ composing: true })
    await tab.compileReviewed()
    expect(started()).toBe(2)
    tab.set({ composing: false })
    await pass(0)
    expect(started()).toBe(3)
  })

  test("continues if cancelling is refused, and otherwise ends without a failure", async () => {
    const service = createService()
    const tab = openTab(service)
    await tab.compile()
    service.latex.cancelCompile.mockResolvedValueOnce(REFUSED)
    await tab.cancel()
    expect(tab.job()).toMatchObject({ id: "j1", isCancelRefused: true, cancelling: false })
    await tab.cancel()
    expect(tab.job()).toMatchObject({ id: "", status: "cancelled", isCancelRefused: false, failure: "" })
  })

  test("is followed to its end after an hour in sleep mode", async () => {
    const service = createService()
    const tab = openTab(service)
    await tab.compile()
    // The date jumps without any timer firing, as in sleep mode. An hour is far beyond the five
    // minutes after which a job is given up, so that limit must not count the sleep.
    vi.setSystemTime(Date.now() + 3_600_000)
    await pass(5000)
    await service.end("success")
    expect(tab.refreshPDF).toHaveBeenCalledOnce()
  })

  test("is followed after its tab has closed, until the account changes", async () => {
    const service = createService()
    const tab = openTab(service)
    const witness = openTab(service)
    await tab.compile()
    tab.close()
    await service.end("success")
    expect(witness.job().status).toBe("success")

    await witness.compile()
    // No tab is open from here on, so only the change of account can end the polling.
    witness.close()
    setWindowAccount("another")
    service.latex.status.mockClear()
    await pass(10_000)
    expect(service.latex.status).not.toHaveBeenCalled()
    expect(witness.job()).toEqual(emptyLatexCompileJob())
  })
})

describe("a job from elsewhere", () => {
  test("is given up after five minutes without an end, and not polled again when the tab returns", async () => {
    const service = createService()
    const tab = openTab(service, { jobID: "lost" })
    await pass(299_000)
    expect(tab.job().id).toBe("lost")
    // This makes 303 seconds in all, just past the limit of 300.
    await pass(4000)
    tab.set({ active: false })
    // The same id comes back, but the controller adopts an id only when it changes, so the lost
    // job isn't followed anew.
    tab.set({ active: true, jobID: "lost" })
    expect(tab.job()).toMatchObject({ id: "", status: "unconfirmed", failure: "status" })
  })

  test("is replaced by the latest one if the service no longer lists it", async () => {
    const service = createService()
    service.add("failed")
    const tab = openTab(service, { jobID: "dropped" })
    await pass(3000)
    expect(tab.job()).toMatchObject({ id: "", lastID: "j1", failure: "compile", log: "log of j1" })
  })

  test("is shown on opening without reloading the PDF, and the next compile still loads its own", async () => {
    const service = createService()
    const tab = openTab(service)
    await tab.compile()
    await service.end("success")
    service.add("success")
    const later = openTab(service)
    await pass(0)
    // Opening the second tab lists the jobs again, and the shared state moves on to "j2". A job
    // that was merely found has revision 0, so it causes no refresh.
    expect(tab.job()).toMatchObject({ lastID: "j2", log: "log of j2" })
    expect(tab.refreshPDF).toHaveBeenCalledTimes(1)
    await later.compile()
    await service.end("success")
    expect(tab.refreshPDF).toHaveBeenCalledTimes(2)
  })

  test("is followed after the user's own, and an old one doesn't replace a newer result", async () => {
    const service = createService()
    const tab = openTab(service)
    await tab.compile()
    tab.set({ jobID: service.add("queued") })
    // Index 0 is the user's own job. The default would end the agent's, which is now the newest.
    await service.end("failed", 0)
    expect(tab.job().id).toBe("j2")
    await service.end("success")
    tab.set({ jobID: "j1" })
    await pass(0)
    expect(tab.job()).toMatchObject({ lastID: "j2", failure: "" })
  })
})

describe("typing", () => {
  test("starts one compile, 2.5 seconds after the last key, or when nothing blocks it any more", async () => {
    const service = createService()
    const tab = openTab(service)
    for (const _ of "Qed") {
      tab.scheduleCompile()
      // Each key comes 1 ms before the delay of 2500 ms is over and restarts it, so 7497 ms pass
      // without a compile.
      await pass(2499)
    }
    expect(service.latex.compile).not.toHaveBeenCalled()
    await pass(1)
    tab.scheduleCompile()
    tab.set({ composing: true })
    await pass(5000)
    await service.end("success")
    expect(service.latex.compile).toHaveBeenCalledTimes(1)
    tab.set({ composing: false })
    await pass(0)
    await service.end("success")
    await pass(10_000)
    expect(service.latex.compile).toHaveBeenCalledTimes(2)
  })

  test("ends a compile that takes much longer than the last one, and starts the next", async () => {
    const service = createService()
    const tab = openTab(service)
    await tab.compile()
    await service.end("success")
    await tab.compile()
    // The first compile took about two seconds, and three times that is below the minimum of 20
    // seconds, so the limit is 20. A minute exceeds it, but without further typing the compile
    // goes on.
    await pass(60_000)
    expect(service.latex.cancelCompile).not.toHaveBeenCalled()
    tab.scheduleCompile()
    // The delay ends after 2500 ms. The limit has long passed by then, so the compile is cancelled
    // at once and "j3" follows.
    await pass(2600)
    expect(service.latex.cancelCompile).toHaveBeenCalledWith("P", "j2")
    expect(tab.job().id).toBe("j3")
  })

  test("doesn't end a compile that the agent has just started", async () => {
    const service = createService()
    const tab = openTab(service)
    await tab.compile()
    await service.end("success")
    // The agent's job must be timed from its own start. Counted from the user's compile, this
    // minute would already exceed the limit and the job would be cancelled.
    await pass(60_000)
    tab.set({ jobID: service.add("compiling") })
    tab.scheduleCompile()
    await pass(5000)
    expect([tab.job().id, service.latex.cancelCompile.mock.calls]).toEqual(["j2", []])
  })

  test("starts no compile before a change to the project that waited for the last one has ended", async () => {
    const service = createService()
    const changed = Promise.withResolvers<void>()
    const tab = openTab(service)
    const change = vi.fn(() => changed.promise)
    await tab.compile()
    tab.scheduleCompile()
    void tab.runBetweenCompiles(change)
    await pass(5000)
    expect([tab.hasWaitingChange(), change.mock.calls.length]).toEqual([true, 0])
    await service.end("success")
    // The end of the compile releases the change first. The typed text is due as well, but it
    // waits while the change is running.
    expect([tab.hasWaitingChange(), change.mock.calls.length, tab.job().id]).toEqual([false, 1, ""])
    changed.resolve()
    await pass(0)
    expect(tab.job().id).toBe("j2")
  })

  test("doesn't cancel a compile that was requested during a change to the project, nor does opening another file", async () => {
    const service = createService()
    const changed = Promise.withResolvers<void>()
    const tab = openTab(service)
    tab.preference.setAutoCompile(false)
    onTestFinished(() => tab.preference.setAutoCompile(true))
    void tab.runBetweenCompiles(() => changed.promise)
    await tab.compile()
    // With automatic compiles off, this only clears the typing delay. The explicit request is kept
    // separately and survives both this and the change of path.
    tab.scheduleCompile()
    tab.set({ path: "b.tex" })
    expect(tab.isPostponed()).toBe(true)
    changed.resolve()
    await pass(0)
    expect(tab.job().id).toBe("j1")
  })

  test.for<[string, (tab: ReturnType<typeof openTab>) => unknown]>([
    ["another file is opened", (tab) => tab.set({ path: "b.tex" })],
    ["the user cancels", (tab) => tab.cancel()],
    ["the tab closes", (tab) => tab.close()],
    [
      "another window turns automatic compiles off",
      () => {
        onTestFinished(() => createLatexEditorPreference().setAutoCompile(true))
        // A browser sends the storage event only to other windows, so the test writes the value
        // and dispatches the event itself.
        localStorage.setItem("quorvel.latex.auto-compile", "false")
        dispatchEvent(new StorageEvent("storage", { key: "quorvel.latex.auto-compile" }))
      }
    ]
  ])("starts no compile if %s", async ([, interrupt]) => {
    const service = createService()
    const tab = openTab(service)
    // The interruption comes while the delay is still running, so it has to stop a compile that is
    // scheduled but not yet due.
    tab.scheduleCompile()
    interrupt(tab)
    await pass(10_000)
    expect(service.latex.compile).not.toHaveBeenCalled()
  })
})
