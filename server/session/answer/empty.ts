import { Clock, Effect } from "effect"
import { generateID } from "#common/identifier.ts"
import type { AgentInfo } from "#common/records/agent.ts"
import type { AssistantMessage, UserMessage } from "#common/records/message.ts"
import type { ProviderModel } from "#common/records/provider.ts"
import { EmptyTokens } from "#common/records/session.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"

/** Creates the empty message that a model is about to fill. */
export const emptyAnswer = Effect.fnUntraced(function* (
  user: UserMessage,
  agent: AgentInfo,
  model: Pick<ProviderModel, "id" | "providerID">
) {
  const { directory, worktree } = yield* currentInstance
  const message: AssistantMessage = {
    id: generateID("message"),
    sessionID: user.sessionID,
    role: "assistant",
    parentID: user.id,
    mode: agent.name,
    agent: agent.name,
    ...(user.model.variant !== undefined && { variant: user.model.variant }),
    path: { cwd: directory, root: worktree },
    cost: 0,
    tokens: EmptyTokens,
    modelID: model.id,
    providerID: model.providerID,
    time: { created: yield* Clock.currentTimeMillis }
  }
  return message
})
