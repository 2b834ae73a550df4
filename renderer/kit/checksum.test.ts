import { expect, test } from "vitest"
import { checksum, sampledChecksum } from "#renderer/kit/checksum.ts"

test("the checksum is FNV-1a over whole code units", () => {
  expect([checksum("abc"), checksum("")]).toEqual(["7aigaz", undefined])
  expect(checksum("\u4e61")).not.toBe(checksum("\u0061"))
})

test("the sampled checksum of a long text covers only its length and five samples", () => {
  const text = "文".repeat(600_000)
  const changedAt = (at: number) =>
    sampledChecksum(`${text.slice(0, at)}字${text.slice(at + 1)}`) !== sampledChecksum(text)
  expect([0, 150_000, 300_000, 450_000, 596_000, 70_000].map(changedAt)).toEqual([true, true, true, true, true, false])
  expect(sampledChecksum("abc")).toBe("7aigaz")
})
