// The token counts of the last model call, and how much of the context they fill.

import { createMemo } from "solid-js"
import type { AssistantMessage, Message } from "#common/records/message.ts"
import { modelName } from "#renderer/state/model/model-name.ts"
import { useProviders } from "#renderer/state/model/providers.ts"
import { useSessionKey } from "#renderer/state/route/session.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { readConversation } from "#renderer/sync/session/data.ts"
import { useSync } from "#renderer/sync/sync.ts"

interface KnownModel {
  name: string
  limit: { context: number; input?: number }
}

interface KnownProvider {
  name: string
  models: Readonly<Record<string, KnownModel>>
}

/** Returns the messages and token counts of the open session. */
export function useSessionContext() {
  const { params } = useSessionKey()
  const sdk = useSDK()
  const sync = useSync()
  const providers = useProviders(() => sdk().directory)
  const messages = () => sync().data.message[params.id ?? ""] ?? []
  const metrics = createMemo(() => {
    const { messages } = readConversation(sync().data, params.id)
    return contextMetrics(messages, (id) => providers.all().get(id))
  })
  return { messages, metrics }
}

/** Uses the last answer with token counts. A new answer has none yet, and some providers never report any. */
function contextMetrics(messages: readonly Message[], providerOf: (id: string) => KnownProvider | undefined) {
  const answers = messages.filter((each) => each.role === "assistant")
  const answerWithTokens = answers.findLast((each) => totalTokens(each) > 0)
  const message = answerWithTokens ?? answers.at(-1)
  if (!message) return undefined
  const provider = providerOf(message.providerID)
  const model = provider?.models[message.modelID]
  const limit = conversationLimit(model)
  const tokens = answerWithTokens?.tokens
  const total = answerWithTokens && totalTokens(answerWithTokens)
  return {
    providerLabel: provider?.name ?? message.providerID,
    modelLabel: modelName(model?.name ?? message.modelID),
    limit,
    tokens,
    /** All input tokens. `tokens.input` doesn't include the cached ones. */
    inputTokens: tokens && total && total - tokens.output - tokens.reasoning,
    total,
    usage: limit && total ? Math.round((total / limit) * 100) : null
  }
}

/** Returns undefined if it is unknown. A longer conversation is summarised, even if the model could read more. */
export const conversationLimit = (model: Pick<KnownModel, "limit"> | undefined) =>
  (model?.limit.input ?? model?.limit.context) || undefined

export function createSessionContextFormatter(locale: string) {
  const numberFormat = new Intl.NumberFormat(locale)
  const timeFormat = new Intl.DateTimeFormat(locale, { dateStyle: "medium", timeStyle: "short" })
  type Figure = number | null | undefined
  return {
    number: (value: Figure) => (typeof value === "number" ? numberFormat.format(value) : "—"),
    percent: (value: Figure) => (typeof value === "number" ? `${numberFormat.format(value)}%` : "—"),
    time: (value: Figure) => (value ? timeFormat.format(value) : "—")
  }
}

const totalTokens = ({ tokens: { input, output, reasoning, cache } }: AssistantMessage) =>
  input + output + reasoning + cache.read + cache.write
