import { expect, onTestFinished, test, vi } from "vitest"
import type { PriceRow } from "#common/cloud/price.ts"
import { planPrice, priceRows, watch } from "#renderer/prompt/model/price.ts"

const quote = { id: "pro", multiplier: "0.5", list: "1" }

function start() {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] })
  const reads: PromiseWithResolvers<PriceRow[]>[] = []
  const feed = watch(() => reads[reads.push(Promise.withResolvers()) - 1]!.promise)
  onTestFinished(() => {
    feed.stop()
    vi.useRealTimers()
  })
  return { reads, feed }
}

test("a quote is valid from the start of its request, and is requested again when it expires", async () => {
  const { reads, feed } = start()
  await vi.advanceTimersByTimeAsync(200)
  reads[0]!.resolve([{ ...quote, validForMs: 3000 }])
  await vi.advanceTimersByTimeAsync(2799)
  expect([feed.prices()?.length, reads.length]).toEqual([1, 1])
  await vi.advanceTimersByTimeAsync(1)
  expect([feed.prices(), reads.length]).toEqual([[], 2])
})

test("only the latest request counts, a failure removes all quotes, and a stopped feed sends no requests", async () => {
  const { reads, feed } = start()
  dispatchEvent(new Event("focus"))
  reads[1]!.resolve([{ ...quote, validForMs: 2 ** 32 }])
  reads[0]!.resolve([])
  await vi.advanceTimersByTimeAsync(15_000)
  expect(feed.prices()).toHaveLength(1)
  reads[2]!.reject(new Error("down"))
  await vi.advanceTimersByTimeAsync(0)
  expect(feed.prices()).toEqual([])

  feed.stop()
  dispatchEvent(new Event("focus"))
  await vi.advanceTimersByTimeAsync(60_000)
  expect(reads).toHaveLength(3)
})

test("without a valid live quote, the regular price is shown", () => {
  const plan = { mode: "pro", multiplier: "0.5", list: "1" }
  expect(planPrice(plan, priceRows([{ ...quote, multiplier: 0.5 }, null]))).toEqual({ multiplier: "1" })
  expect(planPrice(plan, priceRows([quote]))).toEqual({ multiplier: "0.5", list: "1" })
})
