import type { Message, Part } from "#common/message.ts"

export interface ForkPoint {
  /** Of the message. */
  id: string
  text: string
  created: number
}

const MAX_TEXT_LENGTH = 200

/** The messages in which the user has written something and which she has not taken back, the latest first. */
export function forkPoints(
  messages: readonly Message[],
  parts: Readonly<Record<string, readonly Part[] | undefined>>,
  revertedFrom: string | undefined
): ForkPoint[] {
  const end = messages.findIndex(({ id }) => id === revertedFrom)
  return messages
    .slice(0, end < 0 ? undefined : end)
    .flatMap(({ id, role, time }) => {
      const texts = role === "user" ? parts[id]?.filter((part) => part.type === "text") : undefined
      const own = texts?.find((part) => !part.synthetic && !part.ignored)
      return own ? { id, text: oneLine(own.text), created: time.created } : []
    })
    .reverse()
}

const oneLine = (text: string) => text.replace(/\r?\n/g, " ").slice(0, MAX_TEXT_LENGTH).toWellFormed()
