// How full the model's context was at its last call.

import { createMemo } from "solid-js"
import type { AssistantMessage, Message } from "#common/message.ts"
import { useProviders } from "#renderer/state/model/providers.ts"
import { useSessionKey } from "#renderer/state/route/session.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"

interface KnownProvider {
  name: string
  models: Readonly<Record<string, { name: string; limit: { context: number } }>>
}

/** Of the routed session. */
export function useSessionContext() {
  const [{ params }, sdk, sync] = [useSessionKey(), useSDK(), useSync()]
  const providers = useProviders(() => sdk().directory)
  const messages = () => sync().data.message[params.id ?? ""] ?? []
  const metrics = createMemo(() => contextMetrics(messages(), (id) => providers.all().get(id)))
  return { messages, metrics }
}

/** An answer that has only just begun has no counts yet, so the one before it speaks. */
function contextMetrics(messages: readonly Message[], providerOf: (id: string) => KnownProvider | undefined) {
  const message = messages.filter((each) => each.role === "assistant").findLast((each) => totalTokens(each) > 0)
  if (!message) return undefined
  const provider = providerOf(message.providerID)
  const model = provider?.models[message.modelID]
  const [limit, total] = [model?.limit.context || undefined, totalTokens(message)]
  return {
    message,
    providerLabel: provider?.name ?? message.providerID,
    modelLabel: model?.name ?? message.modelID,
    limit,
    input: message.tokens.input,
    /** All that the model was given: `input` leaves out what the provider had cached. */
    given: total - message.tokens.output - message.tokens.reasoning,
    total,
    usage: limit ? Math.round((total / limit) * 100) : null
  }
}

export function createSessionContextFormatter(locale: string) {
  const numbers = new Intl.NumberFormat(locale)
  const times = new Intl.DateTimeFormat(locale, { dateStyle: "medium", timeStyle: "short" })
  type Figure = number | null | undefined
  return {
    number: (value: Figure) => (typeof value === "number" ? numbers.format(value) : "—"),
    percent: (value: Figure) => (typeof value === "number" ? `${numbers.format(value)}%` : "—"),
    time: (value: Figure) => (value ? times.format(value) : "—")
  }
}

const totalTokens = ({ tokens: { input, output, reasoning, cache } }: AssistantMessage) =>
  input + output + reasoning + cache.read + cache.write
