// Translates between Chat Completions and Ollama's own protocol.

import { type JsonRecord, listOf, parseJson, recordOf } from "#common/json.ts"
import { malformedCall } from "#server/llm/protocol/malformed-call.ts"

const recordsIn = (value: unknown) => listOf(value).map(recordOf)

/** Ollama has no place for other files, such as PDFs. */
export const hasOnlyTextAndImages = ({ messages }: JsonRecord) =>
  recordsIn(messages)
    .flatMap(({ content }) => recordsIn(content))
    .every(({ type }) => type === "text" || type === "image_url")

/** `contextLength` is how many tokens the model can read and write in all. */
export function toOllamaRequest(request: JsonRecord, contextLength: number) {
  const { model, stream = false, messages, tools, reasoning_effort: effort, response_format: format } = request
  const toolNames = new Map<unknown, unknown>()
  for (const { tool_calls: calls } of recordsIn(messages))
    for (const { id, function: called } of recordsIn(calls)) toolNames.set(id, recordOf(called)["name"])
  return {
    model,
    stream,
    tools,
    // Without these two, Ollama drops the beginning of a long conversation in silence.
    truncate: false,
    shift: false,
    ...(effort !== undefined && { think: effort === "none" ? false : effort }),
    // Titles and summaries. On a slow computer, the thoughts about a title would delay the answer by minutes.
    ...(effort === undefined && tools === undefined && { think: false }),
    ...(format !== undefined && { format: formatOf(recordOf(format)) }),
    options: {
      num_ctx: contextLength,
      num_predict: request["max_tokens"],
      temperature: request["temperature"],
      top_p: request["top_p"],
      frequency_penalty: request["frequency_penalty"],
      presence_penalty: request["presence_penalty"],
      seed: request["seed"],
      stop: request["stop"]
    },
    messages: recordsIn(messages).map((message) => toOllamaMessage(message, toolNames))
  }
}

const formatOf = ({ type, json_schema: schema }: JsonRecord) =>
  type === "json_schema" ? recordOf(schema)["schema"] : type === "json_object" ? "json" : undefined

function toOllamaMessage(message: JsonRecord, toolNames: ReadonlyMap<unknown, unknown>) {
  const { role, content, reasoning_content: thinking, tool_calls: calls, tool_call_id: callID } = message
  const parts = typeof content === "string" ? [{ type: "text", text: content }] : recordsIn(content)
  const images = parts.flatMap(({ type, image_url: image }: JsonRecord) =>
    type === "image_url" ? `${recordOf(image)["url"]}`.replace(/^data:[^,]*,/, "") : []
  )
  return {
    role,
    content: parts.flatMap(({ text }) => (typeof text === "string" ? text : [])).join("\n"),
    ...(images.length > 0 && { images }),
    ...(thinking !== undefined && { thinking }),
    ...(calls !== undefined && { tool_calls: recordsIn(calls).map(toOllamaCall) }),
    ...(callID !== undefined && { tool_call_id: callID, tool_name: toolNames.get(callID) })
  }
}

function toOllamaCall({ id, function: called }: JsonRecord) {
  const { name, arguments: input } = recordOf(called)
  return { id, function: { name, arguments: recordOf(parseJson(`${input}`)) } }
}

/**
 * What Ollama's parsers say of a model's call. A failure of the program that runs the model has other words before such
 * ones: "an error was encountered while running the model: unexpected EOF".
 */
const parserError =
  /^(EOF$|XML syntax error|unexpected end of JSON|invalid character|json: cannot|Value (is|looks like) |failed to parse (JSON|.*tool call)|error parsing tool call|empty function name|mismatched arg_key|tool '.*' not found)/

export const isParserError = (error: unknown) => typeof error === "string" && parserError.test(error)

export type AnswerReader = (piece: JsonRecord) => JsonRecord

/**
 * Reads an answer piece by piece, or as a whole if it isn't streamed. `conversationShare` is the part of the prompt that a
 * summary would shorten, from 0 to 1.
 */
export function makeAnswerReader(contextLength: number, conversationShare: number): AnswerReader {
  let callCount = 0

  function toCall({ id = `call_${crypto.randomUUID()}`, function: called }: JsonRecord) {
    const { name, arguments: input = {} } = recordOf(called)
    return { index: callCount++, id, type: "function", function: { name, arguments: JSON.stringify(input) } }
  }

  return (piece) => {
    const { error, message, done, done_reason: reason } = piece
    if (error !== undefined) return { error: { message: error, ...(isParserError(error) && { type: malformedCall }) } }
    const { content = "", thinking, tool_calls: calls } = recordOf(message)
    const toolCalls = recordsIn(calls).map(toCall)
    const delta = {
      role: "assistant",
      content,
      ...(thinking !== undefined && { reasoning_content: thinking }),
      ...(toolCalls.length > 0 && { tool_calls: toolCalls })
    }
    if (done !== true) return { choices: [{ index: 0, delta, finish_reason: null }] }

    const { prompt_eval_count: promptTokens = 0, eval_count: answerTokens = 0 } = piece
    const tokens = Number(promptTokens) + Number(answerTokens)
    // Ollama may stop shortly before the end.
    const isFull = reason === "length" && tokens >= contextLength - 16
    // A model that has written more than a summary would make room for, such as endless thoughts, would fill that too.
    const room = Math.max(Number(promptTokens) * conversationShare, contextLength / 4)
    if (isFull && Number(answerTokens) < room)
      return { error: { message: "The answer exceeds the context window", code: "context_length_exceeded" } }
    return {
      choices: [{ index: 0, delta, finish_reason: callCount > 0 && reason !== "length" ? "tool_calls" : reason }],
      usage: { prompt_tokens: promptTokens, completion_tokens: answerTokens, total_tokens: tokens }
    }
  }
}
