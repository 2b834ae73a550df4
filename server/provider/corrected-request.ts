// Some services refuse a request because of a single field. It is then corrected and repeated, and later requests are
// corrected at once. Which models and accounts are concerned changes too often for a list of names.

import { isRecord, type JsonRecord, parseJson } from "#common/json.ts"

interface Correction {
  /** A refusal that matches by accident is repeated in vain, once. Only a correction that has helped is remembered. */
  readonly refusal: RegExp
  /** Returns undefined if there is nothing to correct. */
  readonly apply: (request: JsonRecord) => JsonRecord | undefined
}

const corrections: readonly Correction[] = [
  // OpenAI summarises reasoning only for organizations that have proved their identity.
  { refusal: /reasoning[._ ]summar/i, apply: withoutReasoningSummary },
  // Reasoning models expect the field in every earlier answer, also if the model hadn't reasoned or was another one.
  { refusal: /reasoning_content/i, apply: withReasoningField },
  // OpenAI encrypts thoughts for one account. A new key leads to another, and some gateways take turns with theirs.
  { refusal: /encrypted[ _]content/i, apply: withoutEarlierThoughts }
]

/** By address and model. */
const helpfulCorrections = new Map<string, readonly Correction[]>()

export const withCorrections =
  (send: typeof fetch): typeof fetch =>
  async (input, init) => {
    const written = init?.body
    if (typeof written !== "string") return send(input, init)
    const key = `${input} ${/"model":"[^"]*"/.exec(written)?.[0]}`
    const known = helpfulCorrections.get(key) ?? []
    const body = known.reduce(correct, written)
    const response = await send(input, { ...init, body })
    if (response.ok) return response

    const refusal = await response.clone().text()
    const correction = corrections.find((one) => one.refusal.test(refusal) && correct(body, one) !== body)
    if (correction === undefined) return response
    const secondResponse = await send(input, { ...init, body: correct(body, correction) })
    const hasHelped = secondResponse.ok
    if (hasHelped) helpfulCorrections.set(key, [...known, correction])
    await (hasHelped ? response : secondResponse).body?.cancel()
    return hasHelped ? secondResponse : response
  }

/** Returns the same text if there is nothing to correct. */
function correct(body: string, { apply }: Correction) {
  const request = parseJson(body)
  const corrected = isRecord(request) ? apply(request) : undefined
  return corrected === undefined ? body : JSON.stringify(corrected)
}

function withoutReasoningSummary(request: JsonRecord) {
  const { reasoning } = request
  if (!isRecord(reasoning) || reasoning["summary"] === undefined) return undefined
  return { ...request, reasoning: { ...reasoning, summary: undefined } }
}

function withReasoningField(request: JsonRecord) {
  const { messages } = request
  if (!Array.isArray(messages) || !messages.some(lacksReasoning)) return undefined
  // Some servers treat an empty string as a missing field.
  const withField = (message: unknown) => (lacksReasoning(message) ? { ...message, reasoning_content: " " } : message)
  return { ...request, messages: messages.map(withField) }
}

const lacksReasoning = (message: unknown): message is JsonRecord =>
  isRecord(message) && message["role"] === "assistant" && !message["reasoning_content"]

function withoutEarlierThoughts(request: JsonRecord) {
  const { input } = request
  if (!Array.isArray(input) || !input.some(isThought)) return undefined
  return { ...request, input: input.filter((item) => !isThought(item)) }
}

const isThought = (item: unknown) => isRecord(item) && item["type"] === "reasoning"
