import { compareText } from "#renderer/sync/read/sorted.ts"

interface Ordered {
  readonly id: string
  readonly time: { readonly created: number }
}

/** Sorts by time first, because ids of prompts and answers come from different clocks, and the time in them wraps. */
export const compareMessages = (a: Ordered, b: Ordered) => a.time.created - b.time.created || compareText(a.id, b.id)

/** Returns a text that sorts in the same order as `compareMessages`. */
export const messageKey = (message: Ordered) => `${String(message.time.created).padStart(16, "0")}:${message.id}`
