/*
 * Decodes each offered clip and measures it, so a missing file, a missing label or a bad recording
 * fails the test.
 */
import { expect, test } from "vitest"
import { playSoundById, SOUND_OPTIONS, soundSrc } from "#renderer/state/sound/sound.ts"
import texts from "#renderer/state/sound/texts/en.ts"

test("every sound has a label and a short clip that is loud enough and not distorted", async () => {
  const decoder = new OfflineAudioContext(1, 1, 32_000)
  for (const { id, label } of SOUND_OPTIONS) {
    const clip = await decoder.decodeAudioData(await (await fetch((await soundSrc(id)) ?? "")).arrayBuffer())
    const peak = clip.getChannelData(0).reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0)
    // The id is part of the comparison, so that a failure names the clip.
    expect([id, label in texts, clip.duration < 1.5, peak > 0.2 && peak < 0.9]).toEqual([id, true, true, true])
  }
  expect(await playSoundById("unknown")).toBeUndefined()
})
