// The conversation as the writer of its summary reads it.

import { type FilePart, type Part, type StoredMessage } from "#common/message.ts"

/** How much of one text or one tool result the summary is made from, in characters. */
interface Lengths {
  readonly text: number
  readonly result: number
}
const usual: Lengths = { text: 20_000, result: 4000 }

export const summaryRequest = (conversation: string) => `Here is a conversation between a user and an agent.

<conversation>
${conversation}
</conversation>

Write the summary from which the agent goes on as if it had read everything. Use these sections, and leave out one that would be empty:

## Goal
What the user wants, and what for.

## Instructions
What the user asked for or ruled out, as exactly as she said it.

## Findings
What was found out: facts, numbers, decisions and their reasons, things that did not work.

## Work
What is done, what is being done, what is left.

## Files
The files that matter, with their full paths and what was done to each.

Write in the language of the conversation.`

/** Every message is there, but in a conversation that is longer than the model's window each is told more briefly. */
export const serialize = (messages: ReadonlyArray<StoredMessage>, maxBytes: number) => {
  for (let share = 1; ; share /= 2) {
    const lengths = { text: usual.text * share, result: usual.result * share }
    const text = messages
      .map((message) => serializeMessage(message, lengths))
      .filter((line) => line !== "")
      .join("\n\n")
    if (Buffer.byteLength(text) <= maxBytes) return text
    if (lengths.result < 100) return shorten(text, maxBytes / 4)
  }
}

export const serializeMessage = ({ info, parts }: StoredMessage, lengths = usual) => {
  if (info.role === "assistant") {
    return parts.flatMap((part) => answerLines(part, info.summary === true, lengths)).join("\n")
  }
  const text = parts
    .flatMap((part) => (part.type === "text" && part.ignored !== true && part.text !== "" ? [part.text] : []))
    .join("\n")
  return [
    ...(text === "" ? [] : [`[User]: ${shorten(text, lengths.text)}`]),
    ...parts.flatMap((part) => (part.type === "file" ? [attached(part)] : []))
  ].join("\n")
}

const answerLines = (part: Part, isSummary: boolean, lengths: Lengths): ReadonlyArray<string> => {
  if (part.type === "text" && part.text !== "") {
    return [`${isSummary ? "[Summary of what came before]" : "[Assistant]"}: ${shorten(part.text, lengths.text)}`]
  }
  if (part.type === "reasoning" && part.text !== "") {
    return [`[Assistant reasoning]: ${shorten(part.text, lengths.result)}`]
  }
  if (part.type !== "tool") return []
  const { state } = part
  const call = `[Assistant tool call]: ${part.tool}(${shorten(JSON.stringify(state.input), lengths.result)})`
  if (state.status === "error") return [call, `[Tool error]: ${shorten(state.error, lengths.result)}`]
  if (state.status !== "completed") return [call]
  const output =
    state.time.compacted !== undefined
      ? clearedOutput
      : shorten([state.output, ...(state.attachments ?? []).map(attached)].join("\n"), lengths.result)
  return [call, `[Tool result]: ${output}`]
}

const clearedOutput = "[Old tool result content cleared]"

const attached = ({ mime, filename }: FilePart) => `[Attached ${mime}: ${filename ?? "file"}]`

/** Keeps beginning and end, where most texts say what matters. */
const shorten = (text: string, length: number) => {
  if (text.length <= length) return text
  const half = Math.floor(length / 2)
  const note = `[... ${text.length - 2 * half} characters left out ...]`
  return [text.slice(0, half).toWellFormed(), note, text.slice(-half).toWellFormed()].join("\n")
}
