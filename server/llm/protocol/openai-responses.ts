// The Responses protocol, OpenAI's newer one. Both the conversation and the answer are lists of items.

import type { JsonRecord } from "#common/json.ts"
import type { FinishReason } from "#server/llm/event.ts"
import { mergeProviderOptions } from "#server/llm/merge.ts"
import type { AssistantMessage, MediaPart, Message, ToolResultPart } from "#server/llm/message.ts"
import { openAIOptions } from "#server/llm/protocol/openai-options.ts"
import type { Protocol } from "#server/llm/protocol/protocol.ts"
import { contentOf, validateMedia, wrappedSystemUpdate } from "#server/llm/protocol/provider-shared.ts"
import { ToolStream } from "#server/llm/protocol/tool-stream.ts"
import { textIn, usageIn } from "#server/llm/protocol/wire.ts"
import { ToolSchemaProjection } from "#server/llm/tool-schema-projection.ts"
import { ATTACHMENT_MIMES } from "#server/runtime/file/media-type.ts"

/**
 * The tool stream and the media check receive this name too, so that their errors name the same
 * protocol as `id`.
 */
const protocolName = "OpenAI Responses"

/**
 * `body` and `read` are tied together by the `openai` metadata: `read` puts item ids, phases and
 * encrypted reasoning on the answer's parts, and `answerItems` takes them from there when the
 * conversation is sent again. A member renamed on one side is lost on the other.
 */
export const openAIResponses: Protocol = {
  id: protocolName,
  path: "/responses",

  body(request) {
    const { model, system, messages, tools, toolChoice, generation } = request
    const { options, usesReasoning, shared } = openAIOptions(request)
    // An unset `store` counts as stored, both here and in `read`. An explicit false makes
    // `answerItems` send reasoning in full instead of by reference.
    const { store, include, reasoningEffort: effort, reasoningSummary: summary, textVerbosity: verbosity } = options
    // A set, because the options may already list the entry that is added below.
    const included = new Set(Array.isArray(include) ? include : [])
    // Reasoning that the provider doesn't store has to be sent back in encrypted form.
    if (usesReasoning && store === false) included.add("reasoning.encrypted_content")
    // `reasoning` is sent if either effort or summary is set, and `tool_choice` only together with
    // tools. A choice of type "tool" with the name "read" becomes type "function" with that name;
    // other choices are sent as their bare type.
    return {
      model: model.id,
      input: [
        ...(system.length > 0 ? [{ role: "system", content: system.map(({ text }) => text).join("\n\n") }] : []),
        ...toItems(messages, store !== false)
      ],
      max_output_tokens: generation.maxTokens,
      ...shared,
      ...((effort ?? summary) !== undefined && { reasoning: { effort, summary } }),
      ...(verbosity !== undefined && { text: { verbosity } }),
      ...(included.size > 0 && { include: [...included] }),
      ...(tools.length > 0 && {
        tools: tools.map(({ name, description, inputSchema }) => ({
          type: "function",
          name,
          description,
          parameters: ToolSchemaProjection.openAI(inputSchema),
          // In strict mode, every argument would be required.
          strict: false
        })),
        tool_choice: toolChoice?.type === "tool" ? { type: "function", name: toolChoice.name } : toolChoice?.type
      }),
      stream: true
    }
  },

  // The state below belongs to one answer and is shared by the helpers that `step` calls. An item
  // normally passes through `startItem`, then its deltas, then `completeItem`. The helpers also
  // cope with an item whose start was never announced.
  read(answer, request) {
    const isStored = request.providerOptions["openai"]?.["store"] !== false
    const tools = new ToolStream(protocolName, answer)
    const missingCallMessage = `${protocolName} tool argument delta is missing its tool call`
    /**
     * The open paragraph of each reasoning item. Unless the answer is stored, the last one stays open until the item is
     * done, because its end event carries the encrypted content.
     */
    const thoughts = new Map<Key, { readonly id: string; readonly paragraph: string }>()
    // Set by a refusal delta and cleared by a completed function call. It matters at the end,
    // where it turns "stop" into "content-filter".
    let hasRefused = false

    // Returns the id of the paragraph that a delta belongs to, switching paragraphs if needed. For
    // item "rs_1", index 0 gives "rs_1:0". When index 1 arrives under the same key, "rs_1:0" is
    // ended and "rs_1:1" started. A repeated index emits nothing, and a missing one counts as 0.
    const openParagraph = (key: Key, index: unknown, itemId: unknown) => {
      const known = thoughts.get(key)
      // The first id seen for a key is kept, so a server that changes item ids between events
      // doesn't split the item.
      const id = known?.id ?? textIn(itemId) ?? "reasoning-0"
      const paragraph = `${id}:${index ?? 0}`
      if (known?.paragraph === paragraph) return paragraph
      // Ended without encrypted content: more of the item follows, and `answerItems` relies on
      // just the last paragraph carrying it.
      if (known !== undefined) answer.reasoningEnd(known.paragraph)
      thoughts.set(key, { id, paragraph })
      answer.reasoningStart(paragraph, { openai: { itemId: id } })
      return paragraph
    }
    // Runs when the item is added and again when it is done, so a call whose first event is
    // missing still gets opened. The text is empty because arguments come from the deltas or from
    // the finished item.
    const openCall = (key: Key, { id: itemId, call_id: id, name }: Item) =>
      tools.appendOrStart(
        key,
        { id: textIn(id), name: textIn(name), text: "", providerMetadata: { openai: { itemId } } },
        missingCallMessage
      )

    // Text needs no start here, since its deltas name their part by key. Hosted tools wait for the
    // finished item, which holds both their input and their result.
    const startItem = (key: Key, item: Item) => {
      if (item.type === "reasoning") openParagraph(key, 0, item.id)
      if (item.type === "function_call") openCall(key, item)
    }
    const completeItem = (key: Key, item: Item) => {
      const { type, id: itemId, phase, encrypted_content: encrypted } = item
      if (type === "message") answer.textEnd(`${key}`, { openai: { itemId, ...(textIn(phase) && { phase }) } })
      else if (type === "reasoning") {
        // An item that came without any delta gets an empty paragraph here, because the encrypted
        // content needs a part to travel on.
        const last = thoughts.get(key)?.paragraph ?? openParagraph(key, 0, itemId)
        // Null, not undefined, if there is no encrypted content: `answerItems` takes undefined to
        // mean that the item has more paragraphs, and null to mean that it ended.
        answer.reasoningEnd(last, {
          openai: { itemId: thoughts.get(key)?.id, reasoningEncryptedContent: encrypted ?? null }
        })
      } else if (type === "function_call") {
        openCall(key, item)
        tools.finishWithInput(key, textIn(item.arguments))
        // The answer continues after the tool's result.
        hasRefused = false
      } else if (type in hostedTools) {
        // The provider has already run the tool, so call and result are emitted together, under
        // the same id.
        const { call, input, result } = hostedCall(item)
        answer.toolCall({ ...call, input })
        answer.emit({ type: "tool-result", ...call, result })
      }
    }

    return {
      step(event: Event) {
        // Nothing has been validated yet, so values that must be text go through `textIn`, and
        // nested members are read with optional chaining.
        const { type, item, item_id: itemId, delta, response, error } = event
        // Some servers use a different item id in each event, so the index comes first.
        const key = event.output_index ?? itemId ?? textIn(item?.["id"]) ?? 0
        switch (type) {
          case "response.output_text.delta":
          case "response.refusal.delta":
            hasRefused ||= type === "response.refusal.delta"
            return answer.textDelta(`${key}`, textIn(delta) ?? "")
          case "response.reasoning_summary_text.delta":
          case "response.reasoning_summary.delta":
          case "response.reasoning_text.delta":
            return answer.reasoningDelta(openParagraph(key, event.summary_index, itemId), textIn(delta) ?? "")
          case "response.reasoning_summary_part.added":
            return void openParagraph(key, event.summary_index, itemId)
          case "response.reasoning_summary_part.done":
            return isStored ? answer.reasoningEnd(openParagraph(key, event.summary_index, itemId)) : undefined
          case "response.function_call_arguments.delta":
            return tools.appendExisting(key, textIn(delta) ?? "", missingCallMessage)
          case "response.output_item.added":
            return item && startItem(key, item)
          case "response.output_item.done":
            return item && completeItem(key, item)
          case "response.completed":
          case "response.incomplete": {
            // Calls that are still open have to be completed before the answer is finished.
            tools.finishAll()
            // The detailed reason takes precedence over the event's type: an incomplete answer
            // with "max_output_tokens" gives "length". Without a reason, "response.completed"
            // gives "stop", while "response.incomplete" has no entry and gives "unknown".
            const reason = finishReasons[`${response?.incomplete_details?.reason ?? type}`] ?? "unknown"
            return answer.finish({
              reason: hasRefused && reason === "stop" ? "content-filter" : reason,
              usage: mapUsage(response?.usage),
              providerMetadata: mergeProviderOptions({
                openai: { responseId: textIn(response?.id), serviceTier: textIn(response?.service_tier) }
              })
            })
          }
        }
        // Reached by events that the switch didn't return from. Those that match neither a case
        // nor this condition are ignored.
        if (error || type === "error" || type === "response.failed") {
          // The details may be in the event's own error object, in the response's, or directly on
          // the event. In the last case, `kind` is the event's type.
          const { message, type: kind, code } = error ?? response?.error ?? event
          answer.providerError({ message, code: `${kind} ${code}` })
        }
      }
    }
  }
}

/** Responses over a WebSocket, where the request is sent as an event. */
export const openAIResponsesWebSocket: Protocol = {
  ...openAIResponses,
  // The spread sets `stream` to true, so it has to be overridden after it. Undefined members are
  // not sent.
  body: (request) => ({ type: "response.create", ...openAIResponses.body(request), stream: undefined })
}

/**
 * Identifies an output item across its events. The reasoning map and the tool stream use it as it
 * is, text parts as a string.
 */
type Key = string | number

/** The fields that are read. Servers may omit them, or send null or another type. */
interface Event {
  readonly type: string
  readonly output_index?: number
  readonly item_id?: string
  readonly summary_index?: unknown
  readonly delta?: unknown
  readonly item?: Item
  readonly response?: {
    readonly id?: unknown
    readonly service_tier?: unknown
    readonly error?: Failure
    readonly incomplete_details?: { readonly reason?: unknown }
    readonly usage?: {
      readonly input_tokens?: unknown
      readonly output_tokens?: unknown
      readonly total_tokens?: unknown
      readonly input_tokens_details?: { readonly cached_tokens?: unknown; readonly cache_write_tokens?: unknown }
      readonly output_tokens_details?: { readonly reasoning_tokens?: unknown }
    }
  }
  /** An "error" event either has these members itself or contains an error object. */
  readonly error?: Failure
  readonly message?: unknown
  readonly code?: unknown
}
interface Failure {
  readonly type?: unknown
  readonly message?: unknown
  readonly code?: unknown
}
interface Item extends JsonRecord {
  readonly type: string
}

/**
 * Looked up by the reason for an incomplete answer or, without one, by the event's type.
 */
const finishReasons: Partial<Record<string, FinishReason>> = {
  "response.completed": "stop",
  max_output_tokens: "length",
  content_filter: "content-filter"
}

/**
 * Without usage, nothing is mapped. The provider's own object is kept as metadata, including
 * counts that have no field here.
 */
const mapUsage = (usage: NonNullable<Event["response"]>["usage"]) =>
  usage &&
  usageIn({
    input: usage.input_tokens,
    output: usage.output_tokens,
    total: usage.total_tokens,
    cacheRead: usage.input_tokens_details?.cached_tokens,
    cacheWrite: usage.input_tokens_details?.cache_write_tokens,
    reasoning: usage.output_tokens_details?.reasoning_tokens,
    providerMetadata: { openai: usage }
  })

/**
 * Tools that the provider runs, by item type, with the fields that belong to the call's input. All other fields belong
 * to the result.
 */
const hostedTools: Readonly<Record<string, readonly string[]>> = {
  web_search_call: ["action"],
  file_search_call: ["queries"],
  code_interpreter_call: ["code", "container_id"],
  image_generation_call: [],
  mcp_call: ["server_label", "name", "arguments"]
}

/**
 * Splits a finished item in two. A "web_search_call" with an action and a status becomes a call
 * named "web_search" with the action as input, and a result holding the status. The type must be a
 * key of `hostedTools`: for another one, the comparison in `pick` is never true and both halves
 * are empty.
 */
function hostedCall({ type, id: itemId, ...members }: Item) {
  const pick = (isInput: boolean) =>
    Object.fromEntries(Object.entries(members).filter(([name]) => hostedTools[type]?.includes(name) === isInput))
  return {
    call: {
      id: `${itemId}`,
      name: type.replace(/_call$/, ""),
      providerExecuted: true,
      providerMetadata: { openai: { itemId } }
    },
    input: pick(true),
    result: { type: members["status"] === "failed" ? ("error" as const) : ("json" as const), value: pick(false) }
  }
}

/**
 * Keeps the order of the conversation. A system update joins a user message directly before it,
 * whereas a user message starts a new item.
 */
function toItems(messages: readonly Message[], isStored: boolean) {
  const items: JsonRecord[] = []
  for (const message of messages) {
    if (message.role === "assistant") items.push(...answerItems(message, isStored))
    else if (message.role === "tool") items.push(...message.content.map(toolOutput))
    else if (message.role === "user") items.push({ role: "user", content: message.content.map(inputPart) })
    else appendPart(items, { role: "user" }, inputPart(wrappedSystemUpdate(message)))
  }
  return items
}

/** Appends the part to the last message if that has the same role and phase. Otherwise adds a message. */
function appendPart(items: JsonRecord[], kind: { readonly role: string; readonly phase?: unknown }, part: object) {
  // The empty object covers an empty list. Function calls and references have no role, so text
  // after them starts a new message.
  const { role, phase, content } = items.at(-1) ?? {}
  if (role === kind.role && phase === kind.phase && Array.isArray(content)) content.push(part)
  else items.push({ ...kind, content: [part] })
}

/**
 * Used for user messages, system updates and tool results. Media of a type that isn't accepted
 * makes `validateMedia` throw, which stops the whole request.
 */
function inputPart(part: { readonly type: "text"; readonly text: string } | MediaPart) {
  if (part.type === "text") return { type: "input_text", text: part.text }
  const { mime, dataUrl } = validateMedia(protocolName, part, ATTACHMENT_MIMES)
  return mime === "application/pdf"
    ? { type: "input_file", filename: part.filename ?? "document.pdf", file_data: dataUrl }
    : { type: "input_image", image_url: dataUrl }
}

/**
 * Refers to stored items by id. Other items are sent in full and without their id, because the provider would look it
 * up.
 */
function answerItems({ content }: AssistantMessage, isStored: boolean) {
  const items: JsonRecord[] = []
  const referredIDs = new Set<unknown>()
  /**
   * The paragraphs of the current reasoning item. Metadata on the last paragraph holds the encrypted content, or null.
   */
  let summary: readonly object[] = []
  // Returns whether the item is covered by a reference. That is also true for a repeated id, so
  // three paragraphs of one stored item yield a single reference and no full copy.
  const addReference = (id: unknown) => {
    if (!isStored || id === undefined) return false
    if (!referredIDs.has(id)) items.push({ type: "item_reference", id })
    referredIDs.add(id)
    return true
  }

  for (const part of content) {
    const metadata = part.providerMetadata?.["openai"]
    switch (part.type) {
      case "text":
        appendPart(items, { role: "assistant", phase: metadata?.["phase"] }, { type: "output_text", text: part.text })
        break
      case "reasoning": {
        // Reasoning without metadata was interrupted, or comes from another provider.
        if (metadata === undefined || addReference(metadata["itemId"])) break
        // Unstored paragraphs "A" and "B", with encrypted content on "B", become one reasoning
        // item with two summary texts. An empty paragraph adds no text, but its encrypted content
        // is still sent.
        if (part.text !== "") summary = [...summary, { type: "summary_text", text: part.text }]
        const encrypted = metadata["reasoningEncryptedContent"]
        if (typeof encrypted === "string") items.push({ type: "reasoning", summary, encrypted_content: encrypted })
        // Null also ends the item. Its paragraphs are dropped, so that they don't slip into the
        // summary of the next item.
        if (encrypted !== undefined) summary = []
        break
      }
      case "tool-call":
        // The matching result below refers to the same item, which contains the call as well. If
        // answers aren't stored, both are left out.
        if (part.providerExecuted === true) break
        items.push({
          type: "function_call",
          call_id: part.id,
          name: part.name,
          arguments: JSON.stringify(part.input ?? {})
        })
        break
      case "tool-result":
        addReference(metadata?.["itemId"])
    }
  }
  return items
}

/**
 * Results made up of text alone are joined into one string, so "a" and "b" give "a\nb". A single
 * file turns the output into a list of parts. `call_id` has to equal that of the function call
 * sent earlier.
 */
function toolOutput({ id, result }: ToolResultPart) {
  const items = contentOf(result)
  const texts = items.filter((item) => item.type === "text")
  return {
    type: "function_call_output",
    call_id: id,
    output:
      texts.length === items.length
        ? texts.map(({ text }) => text).join("\n")
        : items.map((item) =>
            inputPart(item.type === "text" ? item : { type: "media", mediaType: item.mime, data: item.uri })
          )
  }
}
