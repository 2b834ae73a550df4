// Synthesises the notification sounds. The clips are checked in: run this, which needs ffmpeg, only to change them.

import { execFileSync } from "node:child_process"
import { join } from "node:path"

const RATE = 32_000
const CLIPS = join(import.meta.dirname, "../renderer/state/sound/clips")

/**
 * `partials` maps multiples of the pitch to their loudness. Higher partials fade faster, as on anything that is struck.
 */
const VOICES = {
  bell: { fadeSeconds: 0.16, partials: { 1: 1, 2: 0.22, 3: 0.08, 4.2: 0.03 } },
  drop: { fadeSeconds: 0.05, partials: { 1: 1, 2: 0.08 } },
  marimba: { fadeSeconds: 0.085, partials: { 1: 1, 4: 0.25, 9.2: 0.04 } },
  felt: { fadeSeconds: 0.1, partials: { 1: 1, 2: 0.4, 3: 0.15 } },
  harp: { fadeSeconds: 0.13, partials: { 1: 1, 2: 0.35, 3: 0.12, 4: 0.05 } }
}

/**
 * `root` is a frequency in hertz, and the notes are semitones above it. Rising tunes are for good news, falling ones
 * for bad news.
 */
const FAMILIES = {
  alert: { voice: "bell", root: 659.26, stepSeconds: 0.12, tunes: "0 5,0 7,7 0,0,7,0 0,5 0 5,0 4 0,7 4 7,0 7 5" },
  "bip-bop": { voice: "drop", root: 587.33, stepSeconds: 0.09, tunes: "7 0,0 7,5 0,0 5,12 0,0 12,4 0,0 4,7 0 7,0 7 0" },
  staplebops: { voice: "marimba", root: 523.25, stepSeconds: 0.1, tunes: "0 7,4 4,0 4 7,7 4 9,0 0 7,9 7 12,0 5 9" },
  nope: {
    voice: "felt",
    root: 293.66,
    stepSeconds: 0.13,
    tunes: "3 0,1 0,5 0,0 0,6 0,7 0,7 3 0,5 3 0,2 1 0,3 3 0,8 3,0 0 0"
  },
  yup: { voice: "harp", root: 523.25, stepSeconds: 0.07, tunes: "0 4 7,0 7 12,0 4 7 12,0 5,4 7 12,0 2 7" }
} as const

for (const [family, { voice, root, stepSeconds, tunes }] of Object.entries(FAMILIES)) {
  for (const [index, tune] of tunes.split(",").entries()) {
    const pitches = tune.split(" ").map((semitones) => root * 2 ** (Number(semitones) / 12))
    writeClip(synthesize(VOICES[voice], pitches, stepSeconds), `${family}-${String(index + 1).padStart(2, "0")}.aac`)
  }
}

function synthesize(voice: (typeof VOICES)[keyof typeof VOICES], pitches: number[], stepSeconds: number) {
  const seconds = (pitches.length - 1) * stepSeconds + 6 * voice.fadeSeconds
  const partials = Object.entries(voice.partials).map(([multiple, level]) => ({ multiple: Number(multiple), level }))

  function sampleAt(pitch: number, time: number) {
    if (time < 0) return 0
    // Without an attack of four milliseconds, each note would begin with a click.
    const attack = Math.min(1, time / 0.004)
    const waves = partials.map(({ multiple, level }) => {
      const fade = Math.exp((-time * Math.sqrt(multiple)) / voice.fadeSeconds)
      return level * fade * Math.sin(2 * Math.PI * pitch * multiple * time)
    })
    return attack * sum(waves)
  }

  const samples = Float32Array.from({ length: Math.round(seconds * RATE) }, (_, index) =>
    sum(pitches.map((pitch, place) => sampleAt(pitch, index / RATE - place * stepSeconds)))
  )
  const peak = samples.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0)
  return samples.map((sample) => (sample / peak) * 0.4)
}

function writeClip(samples: Float32Array, name: string) {
  const input = ["-f", "f32le", "-ar", `${RATE}`, "-ac", "1", "-i", "-"]
  const output = ["-c:a", "aac", "-b:a", "40k", "-bitexact", join(CLIPS, name)]
  execFileSync("ffmpeg", ["-v", "error", "-y", ...input, ...output], { input: samples })
}

function sum(values: number[]) {
  return values.reduce((total, value) => total + value, 0)
}
