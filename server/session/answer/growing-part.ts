// Writes text while the model streams it: to clients within milliseconds, to the database once a second.

import { Clock, Effect, type Scope, Semaphore } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { ReasoningPart, TextPart } from "#common/records/message.ts"
import type { Session } from "#server/history/session/session.ts"

/** Text that arrives within this time is sent together. */
const joinMs = 20
const keepMs = 1000

export interface GrowingPart {
  readonly append: (text: string) => Effect.Effect<void>
  /** Stores the final text. An empty part is never created, unless it is reasoning with metadata. */
  readonly finish: (metadata?: JsonRecord) => Effect.Effect<void>
  /** Takes the text back, as something else takes its place. */
  readonly remove: Effect.Effect<void>
  /** Hides the finished text of a failed attempt from the user and the model, or shows it again. */
  readonly setIgnored: (ignored: boolean) => Effect.Effect<void>
}

export function makeGrowingPart(
  sessions: Session["Service"],
  scope: Scope.Scope,
  emptyPart: TextPart | ReasoningPart
): GrowingPart {
  const lock = Semaphore.makeUnsafe(1)
  let part = emptyPart
  let isCreated = false
  let unsent = ""
  let sentAt = 0
  let isSendDue = false
  let keptAt = 0
  let isKeepDue = false
  let publishedLength = 0

  const store = (now: number) => {
    keptAt = now
    publishedLength = part.text.length
    return sessions.updatePart(part)
  }

  /**
   * Saves the current text. Publishes all of it only when it has doubled: that repairs clients that missed a delta, and
   * costs little.
   */
  const keep = lock.withPermit(
    Effect.flatMap(Clock.currentTimeMillis, (now) => {
      isKeepDue = false
      if (part.time?.end !== undefined) return Effect.void
      if (part.text.length >= 2 * publishedLength) return store(now)
      keptAt = now
      return sessions.keepPart(part)
    })
  )

  const send = lock.withPermit(
    Effect.gen(function* () {
      isSendDue = false
      if (unsent === "") return
      const now = yield* Clock.currentTimeMillis
      if (!isCreated) {
        isCreated = true
        yield* store(now)
      }
      const delta = unsent
      unsent = ""
      sentAt = now
      part = { ...part, text: part.text + delta }
      yield* sessions.appendText(part, delta)
      if (isKeepDue) return
      isKeepDue = true
      // Scheduled now instead of with the next text, because a model can pause for minutes.
      yield* Effect.forkIn(Effect.delay(keep, Math.max(0, keptAt + keepMs - now)), scope)
    })
  )

  const finish = (change: Pick<TextPart, "metadata">) =>
    lock.withPermit(
      Effect.gen(function* () {
        const now = yield* Clock.currentTimeMillis
        const text = part.text + unsent
        unsent = ""
        const isWorthKeeping = text !== "" || (part.type === "reasoning" && change.metadata !== undefined)
        if (!isCreated && !isWorthKeeping) return
        isCreated = true
        part = { ...emptyPart, ...change, text, time: { start: now, ...emptyPart.time, end: part.time?.end ?? now } }
        yield* store(now)
      })
    )

  return {
    append: (text) =>
      Effect.flatMap(Clock.currentTimeMillis, (now) => {
        unsent += text
        if (isSendDue) return Effect.void
        isSendDue = true
        const wait = sentAt + joinMs - now
        return wait <= 0 ? send : Effect.forkIn(Effect.delay(send, wait), scope)
      }),
    // Send the remaining text as a delta first, for clients that follow only deltas.
    finish: (metadata) => Effect.andThen(send, finish(metadata === undefined ? {} : { metadata })),
    remove: lock.withPermit(
      Effect.flatMap(Clock.currentTimeMillis, (now) => {
        const { sessionID, messageID, id: partID } = part
        part = { ...part, text: "", time: { start: now, ...part.time, end: now } }
        unsent = ""
        if (!isCreated) return Effect.void
        isCreated = false
        return Effect.asVoid(sessions.removePart({ sessionID, messageID, partID }))
      })
    ),
    setIgnored: (ignored) =>
      lock.withPermit(
        Effect.flatMap(Clock.currentTimeMillis, (now) => {
          if (!isCreated || ignored === (part.ignored ?? false)) return Effect.void
          part = { ...part, ignored }
          return store(now)
        })
      )
  }
}
