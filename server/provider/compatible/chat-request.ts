// Converts a conversation and its tools to Chat Completions, including the reasoning that has to be sent back.

import {
  type LanguageModelV4CallOptions,
  type LanguageModelV4FilePart,
  type LanguageModelV4Message,
  type LanguageModelV4Prompt,
  type LanguageModelV4ToolChoice,
  type LanguageModelV4ToolResultOutput,
  type SharedV4ProviderOptions,
  type SharedV4Warning,
  UnsupportedFunctionalityError
} from "@ai-sdk/provider"

/**
 * Narrows the content to that of one role, so that each converter below accepts only the parts its
 * role can have.
 */
type Content<Role> = Extract<LanguageModelV4Message, { role: Role }>["content"]

/**
 * Uses flatMap because the number of messages can change: a tool message becomes one wire message
 * for each result, and none if it has no results.
 */
export const chatMessages = (prompt: LanguageModelV4Prompt): readonly object[] =>
  prompt.flatMap((message): readonly object[] => {
    const { role } = message
    const extra = extraFields(message)
    if (role === "system") return [{ role, content: message.content, ...extra }]
    // The order of the spreads decides which field wins. For a user message with a single text,
    // the fields of that text override those of the message; for an assistant message, the
    // message's own fields come last and win.
    if (role === "user") return [{ role, ...extra, ...userMessage(message.content) }]
    if (role === "assistant") return [{ role, ...assistantMessage(message.content), ...extra }]
    // Besides stopping an unknown role, this check narrows `message` to a tool message for the
    // lines below.
    if (role !== "tool") throw new Error(`Unsupported role: ${role}`)
    // Approval responses are dropped here. The index of the last result must be taken from this
    // filtered list, or the message's fields would be lost whenever another part came last.
    const results = message.content.filter((part) => part.type === "tool-result")
    return results.map((part, index) => ({
      role,
      tool_call_id: part.toolCallId,
      content: resultText(part.output),
      // Fields of the whole message are added to its last result only, so that a cache mark isn't repeated.
      ...(index === results.length - 1 && extra),
      ...extraFields(part)
    }))
  })

/** Returns the additional fields to send. Reasoning tokens are sent separately, or not at all. */
function extraFields({ providerOptions }: { readonly providerOptions?: SharedV4ProviderOptions }) {
  // Both names are taken out only to keep them from `fields`. `assistantMessage` reads the
  // reasoning token from the original options instead.
  const { reasoningOpaque: _, thoughtSignature: _signature, ...fields } = providerOptions?.["copilot"] ?? {}
  return fields
}

/**
 * A single text is sent as a plain string, and its fields move up to the message: a text "你好" with
 * `mark: "m"` gives `{ content: "你好", mark: "m" }`. In a list, each part keeps its own fields.
 */
function userMessage(parts: Content<"user">) {
  const [first] = parts
  if (parts.length === 1 && first?.type === "text") return { content: first.text, ...extraFields(first) }
  return {
    content: parts.map((part) => ({
      ...(part.type === "text"
        ? { type: "text", text: part.text }
        : { type: "image_url", image_url: { url: imageURL(part) } }),
      ...extraFields(part)
    }))
  }
}

function imageURL({ mediaType, data: file }: LanguageModelV4FilePart) {
  if (!/^image(\/|$)/.test(mediaType)) throw unsupported(`file part media type ${mediaType}`)
  if (file.type === "url") return file.url.href
  if (file.type !== "data") throw unsupported(`file part data type ${file.type}`)
  // A string is taken to be base64 already; only bytes are encoded.
  const base64 = typeof file.data === "string" ? file.data : Buffer.from(file.data).toString("base64")
  return `data:${/^image(\/\*)?$/.test(mediaType) ? "image/jpeg" : mediaType};base64,${base64}`
}

const unsupported = (functionality: string) => new UnsupportedFunctionalityError({ functionality })

function assistantMessage(parts: Content<"assistant">) {
  const text = parts.map((part) => (part.type === "text" ? part.text : "")).join("")
  // Only one reasoning text is sent, the last that isn't empty. An empty part, such as one that
  // exists just to carry a token, is passed over.
  const thought = parts.filter((part) => part.type === "reasoning").findLast(({ text }) => text !== "")
  // The token can be on any part, including a text or a tool call, and the first one found wins.
  // With "1" on a reasoning part and "2" on a later call, "1" is sent.
  const opaque = parts.map((part) => part.providerOptions?.["copilot"]?.["reasoningOpaque"]).find(Boolean)
  const calls = parts
    .filter((part) => part.type === "tool-call")
    .map((call) => ({
      id: call.toolCallId,
      type: "function",
      function: { name: call.toolName, arguments: JSON.stringify(call.input) },
      ...extraFields(call)
    }))
  // Content is null rather than "" when there is no text, as in a message of calls only. If there
  // is a token but no reasoning text, `reasoning_text` is undefined and disappears when the body
  // is serialised.
  return {
    content: text === "" ? null : text,
    ...(calls.length > 0 && { tool_calls: calls }),
    // The server refuses reasoning without its token.
    ...(opaque !== undefined && { reasoning_text: thought?.text, reasoning_opaque: opaque })
  }
}

function resultText(output: LanguageModelV4ToolResultOutput) {
  if (output.type === "text" || output.type === "error-text") return output.value
  // The default applies only if the reason is missing; an empty reason is sent as it is. The
  // remaining kinds of output are sent as JSON.
  return output.type === "execution-denied" ? (output.reason ?? "Tool execution denied.") : JSON.stringify(output.value)
}

export function chatTools({ tools = [], toolChoice }: Pick<LanguageModelV4CallOptions, "tools" | "toolChoice">) {
  const warnings = tools
    .filter(({ type }) => type !== "function")
    .map(({ type }): SharedV4Warning => ({ type: "unsupported", feature: `tool type: ${type}` }))
  // Returns neither `tools` nor `tool_choice`, so the request body gets no such keys from here.
  // The test is on the unfiltered list: if it holds provider tools only, `tools` is sent as an
  // empty array.
  if (tools.length === 0) return { warnings }
  return {
    tools: tools
      .filter((tool) => tool.type === "function")
      .map(({ type, name, description, inputSchema }) => ({
        type,
        function: { name, description, parameters: inputSchema }
      })),
    tool_choice: toolChoice && choiceOf(toolChoice),
    warnings
  }
}

function choiceOf(choice: LanguageModelV4ToolChoice) {
  if (choice.type === "tool") return { type: "function", function: { name: choice.toolName } }
  // The types already exclude other values, so this catches only what reaches the function
  // unchecked at run time.
  if (!["auto", "none", "required"].includes(choice.type)) throw unsupported(`tool choice type: ${choice.type}`)
  return choice.type
}
