import { assert, it, vi } from "@effect/vitest"
import { create, generateID } from "#common/identifier.ts"

const timeField = (descending: boolean, timestamp: number) => create(descending, timestamp).slice(0, 12)

it("counts within a millisecond, downwards for the newest first, and starts again when the time wraps", () => {
  assert.deepStrictEqual(
    [timeField(false, 1), timeField(false, 1), timeField(true, 1), timeField(false, 0), timeField(false, 2 ** 36 + 2)],
    ["000000001001", "000000001002", "ffffffffeffc", "000000000001", "000000002001"]
  )
})

it("names the kind before the time and a random tail", () =>
  assert.match(generateID("part"), /^prt_[\da-f]{12}[\dA-Za-z]{14}$/))

it("keeps the order when the clock is set back", () => {
  const before = generateID("part")
  const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() - 3_600_000)
  const after = [generateID("part"), generateID("part")]
  clock.mockRestore()
  assert.deepStrictEqual([before, ...after].toSorted(), [before, ...after])
})
