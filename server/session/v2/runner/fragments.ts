// Pieces of text that come one after the other until their block ends. A stream that mixes them up is a defect.

import { Effect } from "effect"
import { type ProviderMetadata } from "#server/llm/tool-output.ts"

export const fragments = (
  kind: string,
  ended: (id: string, text: string, metadata?: ProviderMetadata) => Effect.Effect<void>
) => {
  const open = new Map<string, Array<string>>()
  const piecesOf = (id: string, what: string) =>
    Effect.suspend(() => {
      const pieces = open.get(id)
      return pieces === undefined ? defect(`${kind} ${what} before start: ${id}`) : Effect.succeed(pieces)
    })
  const end = (id: string, metadata?: ProviderMetadata) =>
    Effect.flatMap(piecesOf(id, "end"), (pieces) => {
      open.delete(id)
      return ended(id, pieces.join(""), metadata)
    })

  return {
    start: (id: string) =>
      Effect.suspend(() => {
        if (open.has(id)) return defect(`Duplicate ${kind} start: ${id}`)
        open.set(id, [])
        return Effect.void
      }),
    append: (id: string, text: string) => Effect.map(piecesOf(id, "delta"), (pieces) => void pieces.push(text)),
    end,
    isOpen: (id: string) => open.has(id),
    /** Ends all that are open, in the order in which they began. */
    flush: Effect.suspend(() => Effect.forEach([...open.keys()], (id) => end(id), { discard: true }))
  }
}

const defect = (message: string) => Effect.die(new Error(message))
