// Stops a model that writes the same passage again and again. It would go on until its context is full, which takes up to
// an hour on the user's own computer.

import { Effect, Stream } from "effect"
import { turnEnds } from "#common/phrases/turn-end.ts"
import type { LLMEvent } from "#server/llm/event.ts"

/** In bytes: about 2,000 tokens in any language. An empty table is hardly ever that long. */
const watchedLength = 8000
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

/** Whether the whole text is one passage, at least ten times. */
function isRepeatedText(text: string) {
  if (text.length < watchedLength) return false
  const passageLength = text.indexOf(text.slice(0, maxPassageLength), 1)
  return passageLength > 0 && passageLength <= maxPassageLength && text.startsWith(text.slice(passageLength))
}
