// Lets a model make a title for a new conversation from its first message.

import { Effect } from "effect"
import type { SessionMessage } from "#common/records/v2/message.ts"
import type { ModelV2 } from "#common/records/v2/provider.ts"
import type { SessionInfoV2 } from "#common/records/v2/session.ts"
import { AgentV2 } from "#server/config/v2/agent.ts"
import { Session } from "#server/history/session/session.ts"
import { isDefaultTitle } from "#server/history/title.ts"
import { LLMClient } from "#server/llm/client.ts"
import { LLM } from "#server/llm/llm.ts"
import { CatalogV2 } from "#server/provider/v2/catalog.ts"
import { collectText, titleFrom } from "#server/session/title.ts"
import { SessionRunnerModel } from "#server/session/v2/runner/model.ts"
import { streamAnswer } from "#server/session/v2/stream-answer.ts"

/** In characters. The beginning of a long text is enough for a title. */
const maxTextLength = 8000

export const makeTitle = Effect.gen(function* () {
  const agents = yield* AgentV2
  const catalog = yield* CatalogV2
  const client = yield* LLMClient
  const models = yield* SessionRunnerModel
  const sessions = yield* Session

  return Effect.fn("SessionRunner.title")(function* (
    { id, parentID, title }: SessionInfoV2,
    answeringModel: ModelV2,
    messages: readonly SessionMessage[]
  ) {
    const [first, second] = messages.filter((message) => message.type === "user")
    const isFirstAttempt = !messages.some(({ type }) => type === "assistant")
    if (parentID !== undefined || !isDefaultTitle(title) || !first || second || !isFirstAttempt) return
    const agent = yield* agents.get("title")
    if (agent === undefined) return
    const smallModel = (yield* catalog.model.small(answeringModel.providerID)) ?? answeringModel
    const { model, info } = yield* models.resolve({
      id,
      model: agent.model ?? { providerID: smallModel.providerID, id: smallModel.id }
    })
    const names = (first.files ?? []).map(({ mime, name = "file" }) => `[Attached ${mime}: ${name}]`)
    const text = [first.text.slice(0, maxTextLength), ...names].join("\n")
    const request = LLM.request({
      model,
      system: agent.system,
      http: agent.request,
      retries: 2,
      prompt: `Generate a title for this conversation:\n\n${text}`
    })
    const answer = yield* collectText(streamAnswer(client, request, info))
    const newTitle = titleFrom(answer)
    if (newTitle !== undefined) yield* sessions.setGeneratedTitle({ sessionID: id, title: newTitle })
  })
})
