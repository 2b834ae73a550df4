import { compareText } from "#renderer/sync/read/sorted.ts"

interface Ordered {
  readonly id: string
  readonly time: { readonly created: number }
}

/** Time goes first: the ids of a question and its answer come from two clocks, and their time field wraps. */
export const compareMessages = (a: Ordered, b: Ordered) => a.time.created - b.time.created || compareText(a.id, b.id)

/** Sorts as text the way that `compareMessages` sorts. */
export const messageKey = (message: Ordered) => `${String(message.time.created).padStart(16, "0")}:${message.id}`
