// Writes a conversation as text, for the request to summarise it.

import { isSummary } from "#common/compaction.ts"
import type { FilePart, Part, StoredMessage } from "#common/records/message.ts"
import { clearedOutput } from "#server/history/tool-result.ts"
import { makeRepetitionFilter, mapNewestFirst, type ResultFilter } from "#server/session/compaction/repeated-results.ts"
import { isSummaryRequest } from "#server/session/compaction/select.ts"

/** The maximum length of each kind of text, in characters. */
interface Lengths {
  readonly text: number
  /** Reasoning, and the arguments of tool calls. */
  readonly detail: number
  readonly result: number
}
/** The longest result that a tool returns. What the agent has read is lost with the summary, unless it is in there. */
const maxResultLength = 50_000
/** Shorter lines stay whole, such as headings and the rows of a table. */
const shortLine = 100
const fullLengths: Lengths = { text: Infinity, detail: Infinity, result: maxResultLength }

/**
 * Returns the request for a summary, in about `maxBytes`. An earlier summary stays complete, because nothing else is
 * left of what it covers.
 */
export function summaryRequest(messages: readonly StoredMessage[], maxBytes: number) {
  const earlierSummary = completedCompactions(messages).at(-1)
  const start = earlierSummary === undefined ? "" : `[Summary of what came before]: ${earlierSummary}\n\n`
  const conversation = messages.filter(
    (message) => !isSummaryRequest(message) && !(message.info.role === "assistant" && message.info.summary === true)
  )
  return request(start + shortenToFit(conversation, Math.max(maxBytes - Buffer.byteLength(start), maxBytes / 4)))
}

/** Returns the texts of all completed summaries, oldest first. */
const completedCompactions = (messages: readonly StoredMessage[]) =>
  messages
    .filter(({ info }) => isSummary(info))
    .toSorted((a, b) => a.info.time.created - b.info.time.created)
    .map(({ parts }) => textOf(parts))

const request = (conversation: string) => `Here is a conversation between a user and an agent.

<conversation>
${conversation}
</conversation>

${summaryTemplate}`

/** The sections that a summary must have. */
export const summaryTemplate = `Write the summary from which the agent goes on as if it had read everything. Use all of these sections, and write "None" under one that has nothing to say:

## Goal
What the user wants, and what for.

## Instructions
What the user asked for or ruled out, as exactly as they said it.

## Findings
What was found out: facts, numbers, decisions and their reasons, things that did not work.

## Work
What is done, what is being done, what is left.

## Files
The files that matter, with their full paths and what was done to each.

Write in the language of the conversation.`

/** Includes every message, but shortens them until all fit into `maxBytes`. */
function shortenToFit(messages: readonly StoredMessage[], maxBytes: number) {
  for (let lengths = fullLengths; ; lengths = shorterLengths(lengths)) {
    const filter = makeRepetitionFilter()
    const text = mapNewestFirst(messages, (message) => serialize(message, lengths, filter))
      .filter((line) => line !== "")
      .join("\n\n")
    if (Buffer.byteLength(text) <= maxBytes) return text
    if (lengths.result < 100) return shorten(text, maxBytes / 4)
  }
}

/** Results are shortened first: they are the longest, and can be read again. */
function shorterLengths({ result }: Lengths): Lengths {
  const isLong = result > 4000
  return { text: isLong ? Infinity : result * 5, detail: isLong ? Infinity : result / 2, result: result * 0.7 }
}

export function serialize({ info, parts }: StoredMessage, lengths = fullLengths, filter?: ResultFilter) {
  if (info.role === "assistant") {
    return mapNewestFirst(parts, (part) => answerLines(part, lengths, filter))
      .flat()
      .join("\n")
  }
  const text = textOf(parts)
  return [
    ...(text === "" ? [] : [`[User]: ${shorten(text, lengths.text)}`]),
    ...parts.flatMap((part) => (part.type === "file" ? [attachmentNote(part)] : []))
  ].join("\n")
}

const textOf = (parts: readonly Part[]) =>
  parts
    .flatMap((part) => (part.type === "text" && part.ignored !== true && part.text !== "" ? [part.text] : []))
    .join("\n")

function answerLines(part: Part, lengths: Lengths, filter?: ResultFilter): readonly string[] {
  if (part.type === "text" && textOf([part]) !== "") return [`[Assistant]: ${shorten(part.text, lengths.text)}`]
  if (part.type === "reasoning" && !part.ignored && part.text !== "") {
    return [`[Assistant reasoning]: ${shorten(part.text, lengths.detail)}`]
  }
  if (part.type !== "tool") return []
  const { state } = part
  const call = `[Assistant tool call]: ${part.tool}(${shorten(JSON.stringify(state.input), lengths.detail)})`
  if (state.status === "error") return [call, `[Tool error]: ${shorten(state.error, lengths.result)}`]
  if (state.status !== "completed") return [call]
  const cleared = clearedOutput(state)
  if (cleared !== undefined) return [call, `[Tool result]: ${cleared}`]
  const output = condense([state.output, ...(state.attachments ?? []).map(attachmentNote)].join("\n"), lengths.result)
  return [call, `[Tool result]: ${filter?.(part.tool, state.input, output) ?? output}`]
}

const attachmentNote = ({ mime, filename }: FilePart) => `[Attached ${mime}: ${filename ?? "file"}]`

/** Shortens long paragraphs before it cuts out the middle, which is where a paper has its results. */
function condense(text: string, length: number) {
  let condensed = text
  for (let longest = length; condensed.length > length && longest > shortLine; longest *= 0.8) {
    condensed = text.replace(/.+/g, (line) =>
      line.length > longest ? `${line.slice(0, longest).toWellFormed()}…` : line
    )
  }
  return shorten(condensed, length)
}

/** Cuts out the middle, because the beginning and the end of a text usually matter most. */
export function shorten(text: string, length: number) {
  if (text.length <= length) return text
  const half = Math.floor(length / 2)
  const note = `[... ${text.length - 2 * half} characters left out ...]`
  return [text.slice(0, half).toWellFormed(), note, text.slice(text.length - half).toWellFormed()].join("\n")
}
