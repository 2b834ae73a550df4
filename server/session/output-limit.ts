// Decides how long an answer may get, as far as the request has to say it.

import type { ProviderModel } from "#common/records/provider.ts"
import { missingAnswerLimit } from "#server/llm/protocol/chat-compatibility.ts"
import { usesProtocol } from "#server/provider/package.ts"
import { maxOutputTokens } from "#server/session/context-window.ts"

/** Enough for a title and the reasoning before it. Some services reserve the price of the longest possible answer. */
const maxSideTaskTokens = 8_000

interface OutputLimitOptions {
  readonly outputTokenMax: number | undefined
  readonly isSideTask: boolean
}

/** Returns the limit to send, or undefined to leave the length of the answer to the service, which knows its model. */
export function outputLimitFor(model: ProviderModel, { outputTokenMax, isSideTask }: OutputLimitOptions) {
  const { limit, api } = model
  const needsLimit =
    limit.output > 0 ||
    // The protocol requires a limit. For an unknown model, the package would set a low one.
    usesProtocol(model, "messages") ||
    missingAnswerLimit(api.id) !== undefined
  if (!needsLimit) return undefined
  return Math.min(maxOutputTokens(model, outputTokenMax), isSideTask ? maxSideTaskTokens : Infinity)
}
