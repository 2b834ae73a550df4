// Slows down whoever guesses the password.

import { Clock, Effect } from "effect"

interface Guesser {
  /** The first wrong passwords, as digests. Whoever repeats one isn't guessing: a page may have stored it. */
  readonly wrong: Set<string>
  /** Until then, no other password is compared. */
  waitsUntil: number
}

const maxQuickGuesses = 10
const pauseMs = 5000
const rememberedMs = 3_600_000

/**
 * Returns a function that compares a password with the right one. After some wrong ones from the same address, each further
 * one has to wait, and only then it is compared, so that parallel requests gain nothing. A right one ends that.
 */
export function makeGuessLimit(isRight: (digest: Buffer) => boolean) {
  const guessers = new Map<string, Guesser>()

  function recordWrong(address: string, guess: string, now: number) {
    for (const [other, { waitsUntil }] of guessers) if (waitsUntil + rememberedMs < now) guessers.delete(other)
    const { wrong } = guessers.get(address) ?? { wrong: new Set() }
    if (wrong.has(guess)) return
    const mayGoOn = wrong.size < maxQuickGuesses
    if (mayGoOn) wrong.add(guess)
    guessers.set(address, { wrong, waitsUntil: mayGoOn ? now : now + pauseMs })
  }

  return Effect.fnUntraced(function* (address: string, digest: Buffer) {
    const guess = digest.toString("base64")
    let now = yield* Clock.currentTimeMillis
    for (let guesser = guessers.get(address); guesser && guesser.waitsUntil > now; guesser = guessers.get(address)) {
      if (guesser.wrong.has(guess)) return false
      yield* Effect.sleep(guesser.waitsUntil - now)
      now = yield* Clock.currentTimeMillis
    }
    const isAdmitted = isRight(digest)
    if (isAdmitted) guessers.delete(address)
    else recordWrong(address, guess, now)
    return isAdmitted
  })
}
