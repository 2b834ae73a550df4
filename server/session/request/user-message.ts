// Turns every prompt into a stored message of the user.

import { Clock, Effect, Result, Schema, Struct } from "effect"
import { generateID } from "#common/identifier.ts"
import { Part, type StoredMessage, UserMessage } from "#common/records/message.ts"
import type { Session as SessionRecord } from "#common/records/session.ts"
import { merge } from "#server/config/permission/rule.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { Session } from "#server/history/session/session.ts"
import { Image } from "#server/project/image.ts"
import { Provider } from "#server/provider/provider.ts"
import { Database } from "#server/runtime/database/database.ts"
import { makeChoices } from "#server/session/request/choice.ts"
import { makePartResolver, withFittingPictures } from "#server/session/request/part.ts"
import { SessionRevert } from "#server/session/revert/revert.ts"
import { Instruction } from "#server/tool/instruction.ts"
import type { PromptInput } from "#server/tool/task/prompt-ops.ts"

export const makeUserMessage = Effect.gen(function* () {
  const { currentModel, lookUpAgent, variantOf } = yield* makeChoices
  const { db, sync } = yield* Database
  const images = yield* Image
  const instructions = yield* Instruction
  const messages = yield* MessageV2
  const plugins = yield* Plugin
  const providers = yield* Provider
  const resolvePart = yield* makePartResolver
  const reverts = yield* SessionRevert
  const sessions = yield* Session

  return Effect.fn("SessionPrompt.createUserMessage")(function* (input: PromptInput) {
    const { sessionID } = input
    const session = yield* sessions.get(sessionID)
    yield* messages.assertUnused({ messageID: input.messageID, partIDs: input.parts.flatMap(({ id }) => id ?? []) })
    const agent = yield* lookUpAgent(input.agent, input.agentLimit)
    const model = input.model ?? agent.model ?? (yield* currentModel(session))
    const variant = input.variant ?? (yield* variantOf(agent, model))
    const message: UserMessage = {
      id: input.messageID ?? generateID("message"),
      sessionID,
      role: "user",
      time: { created: yield* Clock.currentTimeMillis },
      agent: agent.name,
      model: { ...model, ...(variant !== undefined && { variant }) },
      ...Struct.pick(input, ["agentLimit", "tools", "system", "format"])
    }

    if (changesSession(session, message)) {
      // Every later prompt would use an unknown model too.
      yield* providers.getModel(model.providerID, model.modelID)
      yield* sessions.setAgentModel({
        sessionID,
        agent: agent.name,
        model: { id: model.modelID, providerID: model.providerID, variant: variant ?? "default" }
      })
    }

    const ids = { sessionID, messageID: message.id }
    const reader = { ...ids, agent: agent.name, rules: merge(agent.permission, session.permission ?? []) }
    const resolvedParts = yield* Effect.forEach(input.parts, (part) => resolvePart(part, reader), {
      concurrency: "unbounded"
    }).pipe(Effect.ensuring(instructions.clear(message.id)))
    const partsWithIDs = resolvedParts
      .flat()
      .map((part): Part => ({ ...part, ...ids, id: part.id ?? generateID("part") }))
    const hookInput = Struct.pick(input, ["sessionID", "agent", "model", "messageID", "variant"])
    const hookOutput = yield* plugins.trigger("chat.message", hookInput, { message, parts: partsWithIDs })
    const parts = yield* withFittingPictures(images, hookOutput.parts)

    // Each step takes long for a scan, so other requests get their turn in between.
    yield* Effect.yieldNow
    yield* logIssues({ info: hookOutput.message, parts })
    yield* Effect.yieldNow
    // In one transaction, so that a prompt that can't be stored doesn't make a pending revert final.
    const store = Effect.andThen(reverts.cleanup(session), sessions.addMessage({ info: hookOutput.message, parts }))
    const stored = yield* Effect.catchTag(db.withTransaction(store), "SqlError", Effect.die)
    yield* Effect.forkDetach(sync)
    // The user continues an archived conversation, and would look for it in the list.
    if (session.time.archived !== undefined) yield* sessions.setArchived({ sessionID })
    return stored
  })
})

/** Logs validation errors. An invalid message is stored anyway. */
const logIssues = Effect.fnUntraced(function* ({ info, parts }: StoredMessage<UserMessage>) {
  const logFields = { "session.id": info.sessionID, messageID: info.id }
  const issues = issuesOf(UserMessage, info)
  if (issues !== undefined) {
    yield* Effect.logError("invalid user message before save", {
      ...logFields,
      agent: info.agent,
      model: info.model,
      issues
    })
  }
  for (const [index, part] of parts.entries()) {
    const issues = issuesOf(Part, part)
    if (issues === undefined) continue
    yield* Effect.logError("invalid user part before save", { ...logFields, index, issues, part })
  }
})

function issuesOf(schema: typeof UserMessage | typeof Part, value: unknown) {
  const result = Schema.decodeUnknownResult(schema)(value, { errors: "all" })
  return Result.isFailure(result) ? result.failure.message : undefined
}

const changesSession = (session: SessionRecord, { agent, model }: UserMessage) =>
  session.agent !== agent ||
  session.model?.providerID !== model.providerID ||
  session.model.id !== model.modelID ||
  (session.model.variant ?? "default") !== (model.variant ?? "default")
