// Pieces of text that come one after the other until their block ends. A stream that mixes them up is a defect.

import { Effect } from "effect"
import type { ProviderMetadata } from "#server/llm/tool-output.ts"

export function fragments(
  kind: string,
  ended: (id: string, text: string, metadata?: ProviderMetadata) => Effect.Effect<void>
) {
  const open = new Map<string, { text: string; kept: number }>()
  const find = (id: string, what: string) =>
    Effect.suspend(() => {
      const fragment = open.get(id)
      return fragment === undefined ? defect(`${kind} ${what} before start: ${id}`) : Effect.succeed(fragment)
    })
  const end = (id: string, metadata?: ProviderMetadata) =>
    Effect.flatMap(find(id, "end"), ({ text }) => {
      open.delete(id)
      return ended(id, text, metadata)
    })

  return {
    start: (id: string) =>
      Effect.suspend(() => {
        if (open.has(id)) return defect(`Duplicate ${kind} start: ${id}`)
        open.set(id, { text: "", kept: 0 })
        return Effect.void
      }),
    /** Returns the whole text so far. */
    append: (id: string, piece: string) => Effect.map(find(id, "delta"), (fragment) => (fragment.text += piece)),
    /** What has come since the last time. */
    takeNews: () =>
      [...open].flatMap(([id, fragment]) => {
        const text = fragment.text.slice(fragment.kept)
        fragment.kept = fragment.text.length
        return text === "" ? [] : [{ id, text }]
      }),
    end,
    isOpen: (id: string) => open.has(id),
    /** Ends all that are open, in the order in which they began. */
    flush: Effect.suspend(() => Effect.forEach([...open.keys()], (id) => end(id), { discard: true }))
  }
}

const defect = (message: string) => Effect.die(new Error(message))
