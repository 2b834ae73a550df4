/*
 * Checks retries, interruption and the handover to the user with fake timers and steps whose
 * outcome each test picks. `start` builds a responder on signals, so a test can change the pending
 * requests or the rule midway and watch the effect react. The assertions mostly pair the number of
 * calls with `autoResponds`, which is false once the user has to be asked.
 */
import { createRoot, createSignal } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import { type Ask, createAutoResponder, type Rule } from "#renderer/state/permission/auto-responder.ts"

const askFor = (id: string): Ask => ({
  request: { id, sessionID: "ses_1", permission: "edit", patterns: [], always: [], metadata: {} },
  directory: "/论文"
})
const first = askFor("per_1")
const second = askFor("per_2")

/**
 * All three steps behave alike but are separate mocks, so a test can tell which one was taken.
 */
function start(initial: Rule, step: (ask: Ask) => Promise<unknown>, asks = [first]) {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const [pending, setPending] = createSignal(asks)
  const [ruleFor, setRule] = createSignal(initial)
  const steps = { accept: vi.fn(step), review: vi.fn(step), lineage: vi.fn(step) }
  return createRoot((dispose) => {
    onTestFinished(dispose)
    return { ...createAutoResponder({ pending, ruleFor, ...steps }), ...steps, setPending, setRule, dispose }
  })
}

const refuse = () => Promise.reject(new Error("503"))

test("a failed reply is retried after 1, 2 and 4 seconds, and then the user is asked", async () => {
  const answers = start("accept", refuse)
  // The attempts fall at 0, 1000, 3000 and 7000 ms, so one millisecond before the last there are
  // three calls.
  await vi.advanceTimersByTimeAsync(6999)
  expect([answers.accept.mock.calls.length, answers.autoResponds(first)]).toEqual([3, true])
  await vi.advanceTimersByTimeAsync(60_000)
  expect([answers.accept.mock.calls.length, answers.autoResponds(first)]).toEqual([4, false])

  // Forgetting the failure reruns the effect, which takes the step at once, without any timer.
  answers.forgetFailures()
  expect([answers.accept.mock.calls.length, answers.autoResponds(first)]).toEqual([5, true])
})

test.each<[string, (answers: ReturnType<typeof start>) => unknown]>([
  ["the switch is turned off", (answers) => answers.setRule("user")],
  ["the request is answered elsewhere", (answers) => answers.setPending([])],
  ["the page is disposed", (answers) => answers.dispose()]
])("there are no further retries after %s", async (_, interrupt) => {
  const answers = start("accept", refuse)
  // The first attempt has failed by now and the wait of one second is still running.
  await vi.advanceTimersByTimeAsync(500)
  interrupt(answers)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(answers.accept).toHaveBeenCalledOnce()
})

test("requests are reviewed in parallel and once each, and the user is asked if a review doesn't answer", async () => {
  const answers = start("review", () => new Promise((resolve) => setTimeout(resolve, 100)), [first, second])
  const state = () => [answers.review.mock.calls.length, answers.autoResponds(first), answers.autoResponds(second)]
  await vi.advanceTimersByTimeAsync(50)
  expect(state()).toEqual([2, true, true])
  // A new order reruns the effect, but requests with a running review must not be reviewed twice.
  answers.setPending([second, first])
  await vi.advanceTimersByTimeAsync(1000)
  // The reviews are done, yet the requests are still pending, so the user has to decide.
  expect(state()).toEqual([2, false, false])

  // Progress is kept per step, so a finished review doesn't prevent accepting.
  answers.setRule("accept")
  expect(answers.accept).toHaveBeenCalledTimes(2)
})

test("after a failed review the user is asked, and turning smart approval on again repeats the review", async () => {
  const answers = start("review", refuse)
  await vi.advanceTimersByTimeAsync(60_000)
  expect([answers.review.mock.calls.length, answers.autoResponds(first)]).toEqual([1, false])
  answers.review.mockResolvedValue(true)
  answers.forgetFailures()
  // The second review succeeds, but the request stays pending and therefore still goes to the
  // user.
  await vi.advanceTimersByTimeAsync(60_000)
  expect([answers.review.mock.calls.length, answers.autoResponds(first)]).toEqual([2, false])
})

test("if the parent session can't be loaded, the request is not answered automatically", async () => {
  const answers = start("lineage", refuse)
  // This is long enough for all four attempts to load the parent.
  await vi.advanceTimersByTimeAsync(60_000)
  expect([answers.accept.mock.calls.length, answers.autoResponds(first)]).toEqual([0, false])
})
