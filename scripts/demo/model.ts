// The scripted model of the demo. It looks only at the latest question, and at the tool results since then.

import type { Sample, Turn } from "#scripts/demo/sample/sample.ts"
import { openModel, type Reply, type ReplyItem } from "#test/stand-in/model.ts"

interface Message {
  role: string
  content?: unknown
}

const CHARACTER_MS = 12

/** Answers at full speed until `slow` is set. */
export async function openScriptedModel({ turns, otherwise }: Sample) {
  const { model, close } = await openModel()
  const speech = { slow: false }
  const turnFor = (question: string): Turn | undefined =>
    turns.find(({ questionPattern }) => questionPattern.test(question))

  model.title = ({ body }) => turnFor(textOf(body.messages))?.title ?? turns[0]!.title
  model.otherwise = ({ body }): Reply => {
    const messages: Message[] = body.messages
    const last = messages.findLastIndex(({ role }) => role === "user")
    const laterMessages = messages.slice(last + 1)
    const step = laterMessages.filter(({ role }) => role === "assistant").length
    const results = laterMessages.filter(({ role }) => role === "tool").map(textOf)
    const reply = turnFor(textOf(messages[last]))?.replies[step]?.(results) ?? [otherwise]
    return speech.slow ? reply.flatMap(slowDown) : reply
  }
  return { url: model.url, speech, close }
}

/** Slows text down to reading speed. */
const slowDown = (item: ReplyItem): ReplyItem[] =>
  typeof item === "string" ? [...item].flatMap((character) => [character, { wait: CHARACTER_MS }]) : [item]

const textOf = (value: unknown) => JSON.stringify(value ?? "")
