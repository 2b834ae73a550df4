/*
 * Checks how turns are collected for billing and how their costs are requested and shown. The
 * first test calls the pure function, and the others mount the provider with a fake billing
 * ability in place of the desktop one. The polling test answers each request by hand under a fake
 * clock, so the order of replies, session changes and time steps is what it verifies. The last two
 * wait in real time.
 */
import { createSignal, Show } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import type { Part } from "#common/records/message.ts"
import type { DesktopAbilities } from "#renderer/platform/platform.ts"
import { SessionBillingProvider } from "#renderer/session/derived/billing/billing.ts"
import { SessionBillingSummary, TurnBilling } from "#renderer/session/derived/billing/session-billing.tsx"
import { billingTurns } from "#renderer/session/derived/billing/turns.ts"
import { createTestPlatform, mount } from "#renderer/test/platform.tsx"
import { answer, finishedToolPart, userMessage } from "#renderer/test/records.ts"

/**
 * Ends at once without yielding a page, for turns that have nothing more to load.
 */
async function* noPages() {}

// The 600 old turns and the two new ones make 602, of which the last 500 remain. Task t1 appears
// in both answers and stays with turn u. The id "a/b" is dropped because of its form.
test("a task counts only for its first turn, invalid ids are left out, and only the last 500 turns are requested", () => {
  const task = (id: string) => finishedToolPart(id, "", "any", { task_id: id })
  const older = Array.from({ length: 600 }, (_, index) => userMessage(`old${index}`, 0))
  const messages = [...older, userMessage("u", 1), answer("a", 2, "u"), userMessage("v", 3), answer("b", 4, "v")]
  const parts: Record<string, Part[]> = { a: [task("t1"), task("a/b")], b: [task("t1"), task("t2")] }
  const turns = billingTurns(messages, (id) => parts[id] ?? [])
  expect(turns).toHaveLength(500)
  expect(turns.slice(-2)).toEqual([
    { id: "u", taskIDs: ["t1"], messageIDs: ["a"] },
    { id: "v", taskIDs: ["t2"], messageIDs: ["b"] }
  ])
})

test("costs of another session or account are never shown, and polling slows down after errors", async () => {
  // Each request stays open until the test calls its `answer`. The time of the request is kept to
  // measure the pauses between polls.
  const calls: { sessionID: string; at: number; answer: (coins?: string) => void }[] = []
  let signIn!: Parameters<typeof billing.subscribeAccount>[0]
  const billing: DesktopAbilities["billing"] = {
    subscribeAccount: (listener) => ((signIn = listener), () => {}),
    sessionBilling: (sessionID) =>
      new Promise((resolve) => {
        // The turn is marked incomplete although the total isn't, which is what puts "≥" before
        // the turn's cost.
        const report = (coins: string) => ({
          sessionID,
          total: { coins, model: coins, products: null, incomplete: false },
          entries: [],
          turns: { u: { coins, model: coins, products: null, incomplete: true } }
        })
        // Without coins the request resolves as a failure with the code "login". It doesn't
        // reject. The string "0" is truthy and so counts as a real cost.
        const answer = (coins?: string) =>
          resolve(coins ? { ok: true, value: report(coins) } : { ok: false, code: "login" })
        calls.push({ sessionID, at: Date.now(), answer })
      })
  }
  const [sessionID, setSessionID] = createSignal<string>()
  const message = { ...answer("a", 2, "u"), time: { created: 2, completed: 3 } }
  // The provider isn't created until a session is set, so its timers start under the fake clock
  // installed after mounting.
  const view = () => (
    <Show when={sessionID()}>
      <SessionBillingProvider sessionID={sessionID()} messages={[message]} parts={{}} readRestOfTurn={noPages}>
        <TurnBilling message={message} />
      </SessionBillingProvider>
    </Show>
  )
  const { container } = await mount(view, { platform: createTestPlatform({ billing }) })
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // Answers the newest request. Advancing by zero lets the promise callbacks run before the text
  // is read.
  async function reply(coins?: string) {
    calls.at(-1)?.answer(coins)
    await vi.advanceTimersByTimeAsync(0)
    return container.textContent
  }

  setSessionID("one")
  await vi.advanceTimersByTimeAsync(500)
  // The session changes while the request for "one" is still open.
  setSessionID("two")
  await vi.advanceTimersByTimeAsync(500)
  // The first reply belongs to "one" and must not appear under "two". The array is evaluated from
  // left to right, so the calls are read after that reply, which is when "two" has been requested.
  expect([await reply("7"), calls.map((call) => call.sessionID)]).toEqual(["", ["one", "two"]])
  expect(await reply("0")).toBe("≥ 0 金币")
  signIn({ userID: "other", backend: "https://b.test", account: "other", name: "" })
  // Read without advancing the clock: the old account's cost must vanish with the sign-in itself,
  // not with the next answer.
  expect(container.textContent).toBe("")

  await vi.advanceTimersByTimeAsync(500)
  const waits: number[] = []
  // Four failures are followed by a success. The pauses double from 30 to 60 and 120 seconds, stay
  // at 120, and fall to 15 after the success.
  for (const coins of [undefined, undefined, undefined, undefined, "1"]) {
    const before = Date.now()
    await reply(coins)
    // Jumps to the next timer, which sends the next poll, so the difference from `before` is the
    // pause that was chosen.
    await vi.advanceTimersToNextTimerAsync()
    waits.push(((calls.at(-1)?.at ?? 0) - before) / 1000)
  }
  expect(waits).toEqual([30, 60, 120, 120, 15])
})

test("the tasks of a long turn count, though the page has loaded only its end", async () => {
  const task = finishedToolPart("t", "a", "any", { task_id: "task" })
  // Yields the newer page first, as when reading backwards. Answer b is also among the loaded
  // messages, so it arrives twice.
  async function* readRestOfTurn() {
    yield [{ info: answer("b", 3, "u"), parts: [] }]
    yield [{ info: answer("a", 2, "u"), parts: [task] }]
  }
  // The reply doesn't matter here, only the arguments of the call.
  const sessionBilling = vi.fn<DesktopAbilities["billing"]["sessionBilling"]>(async () => ({
    ok: false,
    code: "login"
  }))
  const view = () => (
    <SessionBillingProvider
      sessionID="s"
      messages={[userMessage("u", 1), answer("b", 3, "u"), answer("c", 4, "u")]}
      parts={{}}
      readRestOfTurn={readRestOfTurn}
    >
      {null}
    </SessionBillingProvider>
  )
  await mount(view, { platform: createTestPlatform({ billing: { subscribeAccount: () => () => {}, sessionBilling } }) })
  // The very first request must already hold the task from the earlier page, so the pages are read
  // before anything is sent. The ids are in chronological order, with b listed once.
  await expect
    .poll(() => sessionBilling.mock.calls[0])
    .toEqual(["s", [{ id: "u", taskIDs: ["task"], messageIDs: ["a", "b", "c"] }]])
})

test("a draft, and a conversation without charges, have cost nothing", async () => {
  const nothing = { coins: null, model: null, products: null, incomplete: false }
  const billing = {
    subscribeAccount: () => () => {},
    sessionBilling: async (sessionID: string) => ({
      ok: true as const,
      value: { sessionID, total: nothing, entries: [], turns: {} }
    })
  }
  const [sessionID, setSessionID] = createSignal<string>()
  const view = () => (
    <SessionBillingProvider sessionID={sessionID()} messages={[]} parts={{}} readRestOfTurn={noPages}>
      <SessionBillingSummary />
    </SessionBillingProvider>
  )
  const { container } = await mount(view, { platform: createTestPlatform({ billing }) })
  const total = () => container.querySelector("b")?.textContent
  // Without a session id there is nothing to ask for, so zero is shown at once.
  expect(total()).toBe("0 金币")
  setSessionID("one")
  // Once there is a session, the cost is unknown until the reply, and a zero here would be a
  // claim. The null coins of the reply then count as zero.
  expect(total()).toBe("正在统计…")
  await expect.poll(total).toBe("0 金币")
})
