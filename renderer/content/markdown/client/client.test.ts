/*
 * Drives the markdown client against fake workers and a fake clock, so that crashes, silence and
 * late answers happen exactly when a test wants them. Requests are recorded in the order in which
 * they are posted, and a test replies by hand with the id of the request that it answers. Ids
 * count up from 1 within each client, including requests that are never posted. The cases cover
 * superseded and disposed requests, the watchdog, and the limit on restarts.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import { createMarkdownClient } from "#renderer/content/markdown/client/client.ts"
import type { MarkdownWorker } from "#renderer/content/markdown/client/connection.ts"
import {
  MarkdownWorkerDisposedError,
  MarkdownWorkerSupersededError,
  MarkdownWorkerUnavailableError
} from "#renderer/content/markdown/client/errors.ts"
import type { WorkerAnswer, WorkerRequest } from "#renderer/content/markdown/protocol.ts"

/** A client whose workers do only what the test tells them. */
function createScriptedClient() {
  const posted: WorkerRequest[] = []
  const workers: MarkdownWorker[] = []
  const client = createMarkdownClient(() => {
    // The connection fills in these handlers when it starts a worker, and sets them back to null
    // when it drops one.
    const worker = { onmessage: null, onerror: null, onmessageerror: null, terminate() {} }
    const whole = { ...worker, postMessage: (request: WorkerRequest) => void posted.push(request) }
    workers.push(whole)
    return whole
  })
  // Must come before the first request, whose watchdog would otherwise run on the real clock.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const fire = (handler: "onmessage" | "onerror", event: Event) => {
    // Events go to the newest worker. After a crash that is the replacement, if a request was left
    // to be asked again.
    const listener = workers.at(-1)?.[handler]
    if (listener) Reflect.apply(listener, undefined, [event])
  }
  const answer = (data: WorkerAnswer) => fire("onmessage", new MessageEvent("message", { data }))
  const crash = () => fire("onerror", new ErrorEvent("error", { message: "out of memory" }))
  return { client, posted, workers, answer, crash }
}

test("of three requests for one key the second never reaches the worker, and stable tokens are accumulated", async () => {
  const { client, posted, answer } = createScriptedClient()
  const [first, second, third] = ["a", "ab", "abc"].map((text) => client.highlightStreamingCode("k", text, "r"))
  await expect(second).rejects.toBeInstanceOf(MarkdownWorkerSupersededError)
  answer({ type: "highlight", id: 1, language: "r", reset: true, stable: [["a", ""]], unstable: [] })
  await first
  // Lets the waiting promise callbacks run, after which the third request is posted.
  await vi.advanceTimersByTimeAsync(0)
  expect(posted).toMatchObject([{ text: "a" }, { text: "abc" }])
  // The id is 3, because the superseded request had already used up 2.
  answer({ type: "highlight", id: 3, language: "r", reset: false, stable: [["b", ""]], unstable: [["c", ""]] })
  const state = await third
  // The first answer's reset raises the generation from 0 to 1. The second has none, so its "b" is
  // appended to "a", while the unstable part is simply replaced.
  expect([state?.generation, state?.stable.flat().join(""), state?.unstable.flat().join("")]).toEqual([1, "ab", "c"])
})

test("the 201st code stream disposes the oldest", async () => {
  const { client, posted } = createScriptedClient()
  // The limit is 200 keys, so adding k200 pushes out k0, the least recently requested.
  const requests = Array.from({ length: 201 }, (_, index) => client.highlightStreamingCode(`k${index}`, "x", "r"))
  await expect(requests[0]).rejects.toBeInstanceOf(MarkdownWorkerDisposedError)
  expect(posted.filter(({ type }) => type === "dispose")).toEqual([{ type: "dispose", key: "k0" }])
})

test("a worker that hangs for ten seconds is replaced and asked again; a busy or idle one isn't", async () => {
  const { client, posted, workers, answer } = createScriptedClient()
  const parsed = client.parseMarkdown("甲")
  await vi.advanceTimersByTimeAsync(10_000)
  // The replacement gets the same question under the same id.
  expect(posted).toMatchObject([{ id: 1 }, { id: 1 }])
  await vi.advanceTimersByTimeAsync(9000)
  // The two waits add up to 18 seconds, more than the limit of ten, but progress starts the count
  // again.
  answer({ type: "progress", id: 1 })
  await vi.advanceTimersByTimeAsync(9000)
  answer({ type: "parse", id: 1, html: "<p>甲</p>", formulas: {} })
  expect(await parsed).toMatchObject({ html: "<p>甲</p>" })
  // With nothing pending no watchdog runs, so an idle minute starts no third worker.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(workers).toHaveLength(2)
})

test("a worker that was paused because the laptop slept isn't replaced", async () => {
  const { client, workers, answer } = createScriptedClient()
  const parsed = client.parseMarkdown("甲")
  // Moves the clock without firing timers. When the watchdog fires, 310 seconds seem to have
  // passed, more than twice its limit, so it only starts again.
  vi.setSystemTime(Date.now() + 300_000)
  await vi.advanceTimersByTimeAsync(10_000)
  answer({ type: "parse", id: 1, html: "<p>甲</p>", formulas: {} })
  expect(await parsed).toMatchObject({ html: "<p>甲</p>" })
  expect(workers).toHaveLength(1)
})

test("a request that crashes two workers fails, and after three restarts without an answer all requests do", async () => {
  const { client, workers, crash } = createScriptedClient()
  for (const text of ["甲", "乙"]) {
    const parsed = client.parseMarkdown(text)
    // The first crash repeats the request, the second gives it up. Over both texts that makes four
    // crashes in a row, and the fourth exceeds the three restarts and disables the connection. The
    // last request therefore starts no fifth worker.
    crash()
    crash()
    await expect(parsed).rejects.toThrow("out of memory")
  }
  await expect(client.projectMarkdown("k", "丙", true)).rejects.toBeInstanceOf(MarkdownWorkerUnavailableError)
  expect(workers).toHaveLength(4)
})

test("workers that crash now and then are always replaced", async () => {
  const { client, answer, crash } = createScriptedClient()
  for (const id of [1, 2, 3, 4, 5]) {
    const parsed = client.parseMarkdown("甲")
    crash()
    // Each answer sets the count of restarts back to 0, so five crashes never add up to the limit.
    answer({ type: "parse", id, html: "<p>甲</p>", formulas: {} })
    expect(await parsed).toMatchObject({ html: "<p>甲</p>" })
  }
})
