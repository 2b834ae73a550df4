// Every prompt first becomes a stored message of the user.

import { Clock, Effect, Result, Schema, Struct } from "effect"
import { generateID } from "#common/identifier.ts"
import { type ModelRef, Part, type RequestPart, type StoredMessage, UserMessage } from "#common/message.ts"
import { NamedError } from "#common/named-error.ts"
import { type Session as SessionRecord } from "#common/session.ts"
import { Agent } from "#server/config/agent/agent.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { Session } from "#server/history/session/session.ts"
import { Image } from "#server/project/image.ts"
import { Provider } from "#server/provider/provider.ts"
import { makePartResolver } from "#server/session/prompt-part.ts"
import { Instruction } from "#server/tool/instruction.ts"

export interface PromptInput {
  readonly sessionID: string
  /** The identifier that the client chose; sent again, it is the same message. */
  readonly messageID?: string
  readonly model?: ModelRef
  readonly agent?: string
  readonly variant?: string
  readonly tools?: Readonly<Record<string, boolean>>
  readonly system?: string
  /** The message is only stored. */
  readonly noReply?: boolean
  readonly parts: ReadonlyArray<RequestPart>
}

export const makeAgentLookup = Effect.gen(function* () {
  const agents = yield* Agent

  return Effect.fnUntraced(function* (name?: string) {
    if (name === undefined) return yield* agents.defaultInfo()
    const agent = yield* agents.get(name)
    if (agent !== undefined) return agent
    const names = (yield* agents.list()).filter(({ hidden }) => hidden !== true).map((known) => known.name)
    const hint = names.length > 0 ? ` Available agents: ${names.join(", ")}` : ""
    return yield* Effect.fail(new NamedError.Unknown({ message: `Agent not found: "${name}".${hint}` }))
  })
})

export const makeUserMessage = Effect.gen(function* () {
  const images = yield* Image
  const instructions = yield* Instruction
  const lookUpAgent = yield* makeAgentLookup
  const plugins = yield* Plugin
  const providers = yield* Provider
  const resolvePart = yield* makePartResolver
  const sessions = yield* Session

  const currentModel = ({ model }: SessionRecord) =>
    model === undefined
      ? providers.defaultModel()
      : Effect.succeed<ModelRef>({ providerID: model.providerID, modelID: model.id })

  /** The agent's own variant speaks of the agent's own model. */
  const variantOf = Effect.fnUntraced(function* (
    agent: { readonly model?: ModelRef; readonly variant?: string },
    { providerID, modelID }: ModelRef
  ) {
    const isOwn = agent.model?.providerID === providerID && agent.model.modelID === modelID
    if (agent.variant === undefined || !isOwn) return undefined
    const model = yield* Effect.orElseSucceed(providers.getModel(providerID, modelID), () => undefined)
    return model?.variants[agent.variant] && agent.variant
  })

  return Effect.fn("SessionPrompt.createUserMessage")(function* (input: PromptInput) {
    const { sessionID } = input
    const session = yield* sessions.get(sessionID)
    const agent = yield* lookUpAgent(input.agent)
    const model = input.model ?? agent.model ?? (yield* currentModel(session))
    const variant = input.variant ?? (yield* variantOf(agent, model))
    const message: UserMessage = {
      id: input.messageID ?? generateID("message"),
      sessionID,
      role: "user",
      time: { created: yield* Clock.currentTimeMillis },
      agent: agent.name,
      model: { ...model, ...(variant !== undefined && { variant }) },
      ...(input.tools !== undefined && { tools: input.tools }),
      ...(input.system !== undefined && { system: input.system })
    }

    if (isNews(session, message)) {
      yield* sessions.setAgentModel({
        sessionID,
        agent: agent.name,
        model: { id: model.modelID, providerID: model.providerID, variant: variant ?? "default" },
        time: message.time.created
      })
    }

    const place = { sessionID, messageID: message.id }
    const resolved = yield* Effect.forEach(input.parts, (part) => resolvePart(part, { ...place, agent: agent.name }), {
      concurrency: "unbounded"
    }).pipe(Effect.ensuring(instructions.clear(message.id)))
    const named = resolved.flat().map((part): Part => ({ ...part, ...place, id: part.id ?? generateID("part") }))
    const given = Struct.pick(input, ["sessionID", "agent", "model", "messageID", "variant"])
    const changed = yield* plugins.trigger("chat.message", given, { message, parts: named })
    const parts = yield* Effect.forEach(changed.parts, (part) =>
      part.type === "file" && part.mime.startsWith("image/")
        ? Effect.catchTag(images.normalize(part), "Image.ResizerUnavailableError", () => Effect.succeed(part))
        : Effect.succeed(part)
    )

    yield* logIssues({ info: changed.message, parts })
    return yield* sessions.addMessage({ info: changed.message, parts })
  })
})

/** What the user wrote is stored, whatever is wrong with it. */
const logIssues = Effect.fnUntraced(function* ({ info, parts }: StoredMessage<UserMessage>) {
  const about = { "session.id": info.sessionID, messageID: info.id }
  const issues = issuesOf(UserMessage, info)
  if (issues !== undefined) {
    yield* Effect.logError("invalid user message before save", {
      ...about,
      agent: info.agent,
      model: info.model,
      issues
    })
  }
  for (const [index, part] of parts.entries()) {
    const issues = issuesOf(Part, part)
    if (issues === undefined) continue
    yield* Effect.logError("invalid user part before save", { ...about, index, issues, part })
  }
})

const issuesOf = (schema: typeof UserMessage | typeof Part, value: unknown) => {
  const result = Schema.decodeUnknownResult(schema)(value, { errors: "all" })
  return Result.isFailure(result) ? result.failure.message : undefined
}

const isNews = (session: SessionRecord, { agent, model }: UserMessage) =>
  session.agent !== agent ||
  session.model?.providerID !== model.providerID ||
  session.model.id !== model.modelID ||
  (session.model.variant ?? "default") !== (model.variant ?? "default")
