// Lets a model make a short name for a copy of a project, from the task that the copy is for.

import { Cause, Clock, Effect } from "effect"
import { generateID } from "#common/identifier.ts"
import type { AgentInfo } from "#common/records/agent.ts"
import { redact } from "#server/history/redact.ts"
import { Slug } from "#server/history/session/slug.ts"
import { Provider } from "#server/provider/provider.ts"
import { SessionLLM } from "#server/session/llm.ts"
import { collectText, withoutReasoning } from "#server/session/title.ts"

const COPY_NAME_AGENT: AgentInfo = {
  name: "project-copy-name",
  mode: "primary",
  permission: [],
  options: {},
  native: true,
  prompt: ""
}

/** Returns a random name if the model fails. */
export const generateCopyName = Effect.fnUntraced(function* (projectID: string, context = "") {
  if (context.trim() === "") return Slug.create()
  const text = yield* Effect.catchCause(askForName(context.trim()), (cause) =>
    Effect.as(
      Effect.logWarning("project copy name generation failed", { projectID, cause: redact(Cause.pretty(cause)) }),
      ""
    )
  )
  const words = withoutReasoning(text).trim().split(/\s+/)
  return Slug.from(words.slice(0, 3).join(" ")) || Slug.create()
})

const askForName = Effect.fnUntraced(function* (task: string) {
  const providers = yield* Provider
  const { providerID, modelID } = yield* providers.defaultModel()
  const model = (yield* providers.getSmallModel(providerID)) ?? (yield* providers.getModel(providerID, modelID))
  const sessionID = generateID("session")
  const answer = (yield* SessionLLM).stream({
    agent: COPY_NAME_AGENT,
    user: {
      id: generateID("message"),
      sessionID,
      role: "user",
      time: { created: yield* Clock.currentTimeMillis },
      agent: COPY_NAME_AGENT.name,
      model: { providerID: model.providerID, modelID: model.id }
    },
    system: [],
    small: true,
    tools: {},
    model,
    sessionID,
    retries: 2,
    messages: [{ role: "user", content: `Generate a short 2-3 word name that describes this task:\n${task}` }]
  })
  return yield* collectText(answer)
})
