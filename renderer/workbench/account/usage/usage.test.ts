/*
 * Checks how answers become balances and token counts become percentages, and then how the balance
 * is polled. The polling tests use fake timers and answer each request by hand through stored
 * promise resolvers. They thereby decide the order of answers, timer ticks and owner changes.
 */
import { createRoot, createSignal } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import type { AccountScope } from "#common/bridge/account.ts"
import type { DesktopResult } from "#common/bridge/result.ts"
import { calculateContextUsage, readUsage } from "#renderer/workbench/account/usage/figures.ts"
import { createAccountUsage } from "#renderer/workbench/account/usage/usage.ts"

const balance = (figures: object) => ({ billing: { balance: figures } })

// An absent member amount counts as 0 only beside a known permanent one. Adding 0.1 and 0.2 gives
// 0.3 only because the sum is rounded to four places.
test.for([
  [balance({ coins: 12.5 }), [12.5, 12.5, 0, null]],
  [balance({ vip_coins: 3 }), [null, null, 3, null]],
  [balance({ coins: 0.1, vip_coins: "0.2" }), [0.3, 0.1, 0.2, null]],
  [balance({ coins: 5, vip_coins: "" }), [null, 5, null, null]],
  [{ data: { billing: { free_tokens_remaining: 0 } } }, [null, null, null, 0]],
  [{ billing: { error: "unavailable", balance: { coins: 5 }, free_tokens_remaining: 9 } }, [null, null, null, null]],
  [undefined, [null, null, null, null]]
] as const)("the balance in the answer %j is %j", ([answer, [coins, permanentCoins, memberCoins, tokens]]) => {
  expect(readUsage(answer)).toEqual({ coins, permanentCoins, memberCoins, tokens })
})

// 139,000 of 200,000 is 69.5 percent, which rounds up to 70 and to the warning; one token less
// stays at 69. A limit of 0 is replaced with 200,000, so 169,000 is 84.5 percent, rounded to 85.
test.for([
  [138_999, 200_000, 69, 61_001, "normal"],
  [139_000, 200_000, 70, 61_000, "warning"],
  [169_000, 0, 85, 31_000, "danger"],
  [9000, 8000, 100, 0, "danger"]
] as const)("%i of %i tokens are %i percent of the context", ([used, limit, usedPercent, remainingTokens, tone]) => {
  expect(calculateContextUsage(used, limit)).toMatchObject({ usedPercent, remainingTokens, tone })
})

function follow() {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const reads: (PromiseWithResolvers<DesktopResult<unknown>> & AccountScope)[] = []
  const [owner, setOwner] = createSignal<AccountScope | null>({ backend: "https://b.test", userID: "7" })
  function read(scope: AccountScope) {
    const answer = Promise.withResolvers<DesktopResult<unknown>>()
    reads.push({ ...scope, ...answer })
    return answer.promise
  }
  const usage = createRoot((dispose) => {
    onTestFinished(dispose)
    return createAccountUsage({ read, owner })
  })
  async function answer(index: number, coins: number | Error) {
    if (coins instanceof Error) reads[index]!.reject(coins)
    else reads[index]!.resolve({ ok: true, value: balance({ coins }) })
    // Lets the pending promise callbacks run without moving the clock towards the next poll.
    await vi.advanceTimersByTimeAsync(0)
  }
  return { usage, reads, setOwner, answer }
}

test("requests for the balance don't overlap, and a failed one clears the old balance", async () => {
  const { usage, reads, answer } = follow()
  // The first request started with the effect, so both calls fall into it and together queue one
  // more.
  usage.refresh()
  usage.refresh()
  await answer(0, 10)
  expect(usage.state.coins).toBe(10)
  // The queued request is still open, so neither the focus nor the timer starts another.
  dispatchEvent(new Event("focus"))
  vi.advanceTimersByTime(45_000)
  await answer(1, new Error("gone"))
  expect([usage.state.coins, reads.length]).toEqual([null, 2])

  vi.advanceTimersByTime(45_000)
  await answer(2, 8)
  expect(usage.state.coins).toBe(8)
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true)
  onTestFinished(() => hidden.mockRestore())
  vi.advanceTimersByTime(90_000)
  expect(reads).toHaveLength(3)
})

test("the balance of another account is never shown, and none is requested while signed out", async () => {
  const { usage, reads, setOwner, answer } = follow()
  await answer(0, 10)
  // A new object with the same backend and user isn't another account, so the balance stays.
  setOwner({ backend: "https://b.test", userID: "7" })
  expect(usage.state.coins).toBe(10)

  usage.refresh()
  setOwner({ backend: "https://other.test", userID: "7" })
  // Belongs to the previous account, so it must be dropped although it arrives after the change.
  await answer(1, 11)
  expect(usage.state.coins).toBeNull()
  await answer(2, 3)
  expect([usage.state.coins, reads[2]?.backend]).toEqual([3, "https://other.test"])

  setOwner(null)
  usage.refresh()
  dispatchEvent(new Event("focus"))
  expect([usage.state.coins, reads.length, vi.getTimerCount()]).toEqual([null, 3, 0])
})
