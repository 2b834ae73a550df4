// Clients know the texts of an answer by their places in it, and the model's stream by names of its own.

import { Effect } from "effect"
import { isRecord } from "#common/json.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import type { PublishedEvent } from "#server/runtime/event/envelope.ts"

const kinds = ["text", "reasoning"] as const
const named = /^session\.next\.(text|reasoning)\.(started|delta|ended)$/

/** Follows every answer from its beginning. Gives the place of the text that an event speaks of. */
export const makeOrdinals = Effect.gen(function* () {
  const events = yield* EventV2Bridge
  /** The names of the texts of each answer that is being written. */
  const open = new Map<unknown, Record<(typeof kinds)[number], unknown[]>>()
  const ordinals = new WeakMap<PublishedEvent, number>()

  const follow = (event: PublishedEvent) => {
    if (!event.type.startsWith("session.next.") || !isRecord(event.data)) return
    const { assistantMessageID: answer } = event.data
    if (event.type === "session.next.step.started") open.set(answer, { text: [], reasoning: [] })
    if (/^session\.next\.step\.(ended|failed)$/.test(event.type)) open.delete(answer)
    const [, kind, phase] = named.exec(event.type) ?? []
    if (kind !== "text" && kind !== "reasoning") return
    const names = open.get(answer)?.[kind]
    const name = event.data[`${kind}ID`]
    if (phase === "started") names?.push(name)
    // A name may come again.
    if (names !== undefined) ordinals.set(event, names.lastIndexOf(name))
  }

  const stop = yield* events.listen((event) => Effect.sync(() => follow(event)))
  yield* Effect.addFinalizer(() => stop)
  return (event: PublishedEvent) => ordinals.get(event)
})
