// A text that grows while the model writes it. Clients get the new words within a blink; the database gets the whole
// text at its start, now and then, and at its end.

import { Clock, Effect, type Scope, Semaphore } from "effect"
import { type JsonRecord } from "#common/json.ts"
import { type ReasoningPart, type TextPart } from "#common/message.ts"
import { type Session } from "#server/history/session.ts"

/** Words that come closer together than this travel together. */
const joinMs = 20
const storeMs = 1000
/** A long text is stored again only once it has grown by this share, or saving it would cost more than writing it. */
const storeGrowth = 0.05

export interface GrowingPart {
  readonly append: (text: string) => Effect.Effect<void>
  /** Stores the final text. A part that got neither text nor metadata worth keeping is never made. */
  readonly finish: (metadata?: JsonRecord) => Effect.Effect<void>
}

export const growingPart = (
  sessions: Session["Service"],
  scope: Scope.Scope,
  empty: TextPart | ReasoningPart
): GrowingPart => {
  const lock = Semaphore.makeUnsafe(1)
  const { id: partID, sessionID, messageID } = empty
  let part = empty
  let started = false
  let unsent = ""
  let sentAt = 0
  let waiting = false
  let stored = { at: 0, length: 0 }

  const store = (now: number) => {
    stored = { at: now, length: part.text.length }
    return sessions.updatePart(part)
  }

  const send = lock.withPermit(
    Effect.gen(function* () {
      waiting = false
      if (unsent === "") return
      const now = yield* Clock.currentTimeMillis
      if (!started) {
        started = true
        yield* store(now)
      }
      const delta = unsent
      unsent = ""
      sentAt = now
      part = { ...part, text: part.text + delta }
      yield* sessions.updatePartDelta({ sessionID, messageID, partID, field: "text", delta })
      if (now - stored.at >= storeMs && part.text.length >= stored.length * (1 + storeGrowth)) yield* store(now)
    })
  )

  return {
    append: (text) =>
      Effect.flatMap(Clock.currentTimeMillis, (now) => {
        unsent += text
        if (waiting) return Effect.void
        waiting = true
        const wait = sentAt + joinMs - now
        return wait <= 0 ? send : Effect.forkIn(Effect.delay(send, wait), scope)
      }),
    finish: (metadata) =>
      lock.withPermit(
        Effect.gen(function* () {
          const now = yield* Clock.currentTimeMillis
          const text = part.text + unsent
          unsent = ""
          const keep = text !== "" || (part.type === "reasoning" && metadata !== undefined)
          if (!keep) return
          started = true
          part = {
            ...part,
            text,
            time: { start: part.time?.start ?? now, end: now },
            ...(metadata !== undefined && { metadata })
          }
          yield* store(now)
        })
      )
  }
}
