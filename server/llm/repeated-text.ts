// Stops a model that writes the same passage again and again. It would go on until its context is full, which takes up to
// an hour on the user's own computer.

import { Effect, Stream } from "effect"
import { turnEnds } from "#common/phrases/turn-end.ts"
import type { LLMEvent } from "#server/llm/event.ts"

/** In bytes: about 4,000 tokens in any language. A greeting that the user wants to have a thousand times is shorter. */
const watchedLength = 16_000
const maxPassageLength = watchedLength / 10

export const stopRepeatedText = <E, R>(answer: Stream.Stream<LLMEvent, E, R>) =>
  Stream.suspend(() => {
    let end = ""
    let newText = ""
    return Stream.tap(answer, (event) => {
      if (event.type !== "text-delta" && event.type !== "reasoning-delta") return Effect.void
      newText += event.text
      if (newText.length < 200) return Effect.void
      // One character for each byte.
      end = (end + Buffer.from(newText).toString("latin1")).slice(-watchedLength)
      newText = ""
      return isRepeatedText(end) ? Effect.fail(new Error(turnEnds.repeatedText)) : Effect.void
    })
  })

/**
 * If the answer was stopped for its repetitions, returns its text with only one of them. A model that reads them all
 * would go on with the next.
 */
export function withoutRepetitions(text: string, failure: unknown) {
  if (failure !== turnEnds.repeatedText) return text
  const end = text.slice(-maxPassageLength)
  const sameBefore = text.slice(0, -1).lastIndexOf(end)
  if (sameBefore < 0) return text
  const passageLength = text.length - end.length - sameBefore
  let length = text.length
  while (length > passageLength && text[length - 1] === text[length - 1 - passageLength]) length--
  return text.slice(0, length)
}

/** Whether the whole text is one passage, at least ten times. */
function isRepeatedText(text: string) {
  if (text.length < watchedLength) return false
  const passageLength = text.indexOf(text.slice(0, maxPassageLength), 1)
  return passageLength > 0 && passageLength <= maxPassageLength && text.startsWith(text.slice(passageLength))
}
