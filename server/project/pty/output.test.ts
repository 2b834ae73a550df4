/*
 * Checks which position and text a terminal's buffer replays after its oldest chunk is gone.
 */
import { assert, it } from "@effect/vitest"
import { Output } from "#server/project/pty/output.ts"

/**
 * The feather takes two UTF-16 units, so each piece has 20,000.
 */
const pieces = ["a", "b", "c", "d"].map((letter) => `🪶${letter.repeat(19_998)}`)

it.each([
  ["all that is kept", 0, 20_000],
  ["a position that is gone", 19_999, 20_000],
  ["the middle of a chunk", 50_001, 50_001],
  ["the end", 80_000, 80_000],
  ["a position that never was", 90_000, 80_000],
  ["nothing old", -1, 80_000]
])("replays from %s", (_name, wanted, position) => {
  // Dropping one piece leaves 60,000 units, dropping two only 40,000, so `start` ends at 20,000.
  const output = new Output(50_000)
  for (const piece of pieces) output.append(piece)
  const replay = output.readAfter(wanted)
  assert.strictEqual(replay.position, position)
  assert.strictEqual(replay.chunks.join(""), pieces.join("").slice(position))
})
