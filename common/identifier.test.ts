/*
 * Checks the exact time fields of generateIDSuffix, then the form and order of what generateID
 * returns.
 */
import { assert, it, vi } from "@effect/vitest"
import { generateID, generateIDSuffix } from "#common/identifier.ts"

const timeField = (descending: boolean, timestamp: number) => generateIDSuffix(descending, timestamp).slice(0, 12)

it("identifiers of one millisecond are counted, descending ones backwards, and the time field wraps around", () => {
  // These calls share one counter, so their order matters. The third at 1 ms has the value 0x1003,
  // whose complement ends in "effc"; 2 ** 36 ms overflows the 48 bits, which leaves 2 ms and count
  // 1.
  assert.deepStrictEqual(
    [timeField(false, 1), timeField(false, 1), timeField(true, 1), timeField(false, 0), timeField(false, 2 ** 36 + 2)],
    ["000000001001", "000000001002", "ffffffffeffc", "000000000001", "000000002001"]
  )
})

it("an identifier consists of its prefix, the time and a random tail", () =>
  assert.match(generateID("part"), /^prt_[\da-f]{12}[\dA-Za-z]{14}$/))

it("identifiers stay in order when the clock is set back", () => {
  const before = generateID("part")
  const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() - 3_600_000)
  const after = [generateID("part"), generateID("part")]
  clock.mockRestore()
  // The counter stands before the random tail, so the tail can't decide the order.
  assert.deepStrictEqual([before, ...after].toSorted(), [before, ...after])
})
