// The line under an answer: who wrote it, with which model, and how long that took.

import type { AssistantMessage } from "#common/message.ts"
import type { UiI18n } from "#renderer/kit/language/i18n.tsx"
import { agentName } from "#renderer/state/model/agent-name.ts"
import type { ProviderCatalog } from "#renderer/sync/read/catalog.ts"

export function answerMeta(message: AssistantMessage, catalog: ProviderCatalog, i18n: UiI18n, turnDurationMs?: number) {
  const { created, completed } = message.time
  const durationMs = turnDurationMs ?? (completed === undefined ? undefined : completed - created)
  return [
    agentName(message.agent, i18n.t),
    catalog.all.get(message.providerID)?.models[message.modelID]?.name ?? message.modelID,
    durationMs !== undefined && durationMs >= 0 && formatDuration(durationMs, i18n),
    wasInterrupted(message) && i18n.t("ui.message.interrupted")
  ]
    .filter(Boolean)
    .join(" · ")
}

export const wasInterrupted = (message: AssistantMessage) => message.error?.name === "MessageAbortedError"

function formatDuration(durationMs: number, { t, locale }: UiI18n) {
  const seconds = Math.round(durationMs / 1000)
  const format = (count: number) => count.toLocaleString(locale())
  if (seconds < 60) return t("ui.message.duration.seconds", { count: format(seconds) })
  const minutes = Math.floor(seconds / 60)
  return t("ui.message.duration.minutesSeconds", { minutes: format(minutes), seconds: format(seconds % 60) })
}
