// Starts and stops turns: prompts, slash commands, shell commands and summaries.

import { Cause, Context, Effect, Layer, Struct } from "effect"
import { withoutAbsent } from "#common/json.ts"
import { Event } from "#common/records/event.ts"
import type { ModelRef, StoredMessage } from "#common/records/message.ts"
import { NamedError } from "#common/records/named-error.ts"
import { Agent } from "#server/config/agent/agent.ts"
import { Command, type CommandTemplateError } from "#server/config/command/command.ts"
import { Config } from "#server/config/config.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { latest } from "#server/history/latest.ts"
import { type IdentifierTakenError, MessageV2 } from "#server/history/message/message.ts"
import { redact } from "#server/history/redact.ts"
import { Session } from "#server/history/session/session.ts"
import { MCP } from "#server/mcp/mcp.ts"
import { Documents } from "#server/project/document/documents.ts"
import { Image, type ImageDecodeError, type ImageSizeError } from "#server/project/image.ts"
import type { ModelNotFoundError, NoModelsError, NoProvidersError } from "#server/provider/error.ts"
import { Provider } from "#server/provider/provider.ts"
import { BackgroundJob } from "#server/runtime/background-job.ts"
import { Database } from "#server/runtime/database/database.ts"
import { NotFoundError } from "#server/runtime/error/not-found.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { KeyedMutex } from "#server/runtime/keyed-mutex.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { AppProcess } from "#server/runtime/process/child-process.ts"
import { StepChanges } from "#server/session/changes/step-changes.ts"
import { SessionSummary } from "#server/session/changes/summary.ts"
import { type CommandInput, makeCommandPrompt } from "#server/session/command/command.ts"
import { SessionCompaction } from "#server/session/compaction/compaction.ts"
import { SessionLLM } from "#server/session/llm.ts"
import { earlierAnswer } from "#server/session/loop/final-answer.ts"
import { makeLoop } from "#server/session/loop/loop.ts"
import { Permission } from "#server/session/permission.ts"
import { SessionProcessor } from "#server/session/processor.ts"
import { SessionReminders } from "#server/session/reminders.ts"
import { makeMentionResolver } from "#server/session/request/mention.ts"
import { makeUserMessage } from "#server/session/request/user-message.ts"
import { SessionRevert } from "#server/session/revert/revert.ts"
import { type SessionBusyError, SessionRunState } from "#server/session/run-state.ts"
import { SessionStatus } from "#server/session/status.ts"
import { SystemPrompt } from "#server/session/system-prompt.ts"
import { makeUserShell, type ShellInput } from "#server/session/user-shell.ts"
import { noteUserRequest } from "#server/tool/file/rules.ts"
import { Instruction } from "#server/tool/instruction.ts"
import { ToolRegistry } from "#server/tool/registry.ts"
import type { PromptInput, PromptOps, Report } from "#server/tool/task/prompt-ops.ts"
import { Truncate } from "#server/tool/truncate.ts"

/** Why a turn can't continue. A missing agent or command is an "UnknownError". */
type TurnError = NotFoundError | InstanceType<typeof NamedError.Unknown> | ModelNotFoundError
/** Why a message can't be stored. */
type RequestError = TurnError | IdentifierTakenError | NoProvidersError | NoModelsError
type PromptError = RequestError | ImageDecodeError | ImageSizeError

export class SessionPrompt extends Context.Service<
  SessionPrompt,
  {
    /** Stores a message of the user and returns the answer to it; with `noReply`, the message itself. */
    readonly prompt: (input: PromptInput) => Effect.Effect<StoredMessage, PromptError>
    /** Stores a message without starting a turn. Once this returns, the message can't be lost. */
    readonly createUserMessage: (input: PromptInput) => Effect.Effect<StoredMessage, PromptError>
    /** Starts the session's run or joins it, and returns the last answer of the run that has read the given message. */
    readonly loop: (sessionID: string, messageID: string) => Effect.Effect<StoredMessage, TurnError>
    /** Sends the prompt that a slash command stands for, and returns the answer to it. */
    readonly command: (input: CommandInput) => Effect.Effect<StoredMessage, PromptError | CommandTemplateError>
    /** Runs a line in the user's shell, without a model, and returns the message that holds its output. */
    readonly shell: (input: ShellInput) => Effect.Effect<StoredMessage, RequestError | SessionBusyError>
    /** Replaces the conversation so far by a summary, and returns that. */
    readonly summarize: (input: {
      readonly sessionID: string
      readonly model: ModelRef
    }) => Effect.Effect<StoredMessage, TurnError | SessionBusyError>
    /** Moves the subagents that a session waits for into the background. Returns whether there were any. */
    readonly detachSubagents: (sessionID: string) => Effect.Effect<boolean>
    readonly cancel: (sessionID: string) => Effect.Effect<void>
  }
>()("@kestrune/SessionPrompt") {
  static readonly layer = Layer.effect(SessionPrompt, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: SessionPrompt,
    layer: SessionPrompt.layer,
    dependencies: [
      Agent.node,
      AppProcess.node,
      BackgroundJob.node,
      Command.node,
      Config.node,
      Database.node,
      Documents.node,
      EventV2Bridge.node,
      FSUtil.node,
      Image.node,
      Instruction.node,
      MCP.node,
      MessageV2.node,
      Permission.node,
      Plugin.node,
      Provider.node,
      Session.node,
      SessionCompaction.node,
      SessionLLM.node,
      SessionProcessor.node,
      SessionReminders.node,
      SessionRevert.node,
      SessionRunState.node,
      SessionStatus.node,
      SessionSummary.node,
      StepChanges.node,
      SystemPrompt.node,
      ToolRegistry.node,
      Truncate.node
    ]
  })
}

function* make() {
  const commandPrompt = yield* makeCommandPrompt
  const compaction = yield* SessionCompaction
  const { db } = yield* Database
  const events = yield* EventV2Bridge
  const jobs = yield* BackgroundJob
  const messages = yield* MessageV2
  const providers = yield* Provider
  const resolvePromptParts = yield* makeMentionResolver
  const reverts = yield* SessionRevert
  const runLoop = yield* makeLoop
  const runs = yield* SessionRunState
  const runShell = yield* makeUserShell
  const sessions = yield* Session
  const storeUserMessage = yield* makeUserMessage
  /** A lock for each message identifier that a client has chosen. */
  const messageLocks = KeyedMutex.makeUnsafe<string>()

  const prompt = Effect.fn("SessionPrompt.prompt")(function* (input: PromptInput) {
    const message = yield* createUserMessage(input)
    return input.noReply === true ? message : yield* answerTo(input.sessionID, message.info.id)
  })

  const createUserMessage = (input: PromptInput) =>
    Effect.suspend(() => {
      noteUserRequest(input.sessionID)
      return storeOnce(input, store(input))
    })

  const store = (input: PromptInput) =>
    withFailureEvent(
      input.sessionID,
      Effect.andThen(reverts.finish(input.sessionID), runs.admit(input.sessionID, storeUserMessage(input)))
    )

  /** Stores a message once, even if a client sends it again because it isn't sure whether it has arrived. */
  const storeOnce = <E>(
    { sessionID, messageID }: Pick<PromptInput, "sessionID" | "messageID">,
    create: Effect.Effect<StoredMessage, E>
  ) => {
    if (messageID === undefined) return create
    // The lock is needed because storing takes time: files are read, and the shell commands of a template run.
    return messageLocks.withLock(messageID)(
      Effect.catchTag(messages.get({ sessionID, messageID }), "NotFoundError", () => create)
    )
  }

  /** A message that a client has sent again may have been answered long ago. */
  const answerTo = Effect.fnUntraced(function* (sessionID: string, messageID: string) {
    const newest = yield* messages.page({ sessionID, limit: 1, isBrief: true })
    const isNewest = newest.items[0]?.info.id === messageID
    const [, ...later] = isNewest ? [] : yield* messages.since(sessionID, ({ info }) => info.id === messageID)
    return earlierAnswer(messageID, later) ?? (yield* loop(sessionID, messageID))
  })

  const loop = (sessionID: string, messageID: string): Effect.Effect<StoredMessage, TurnError> =>
    runs.ensureRunning<StoredMessage, TurnError>(sessionID, lastAssistant(sessionID), {
      messageID,
      work: (run) => withFailureEvent(sessionID, Effect.andThen(runLoop(sessionID, run, ops), lastAssistant(sessionID)))
    })

  const report = Effect.fn("SessionPrompt.report")(function* (news: Report) {
    const { sessionID } = news
    const message = yield* withFailureEvent(sessionID, runs.admit(sessionID, storeReport(news)))
    if (message === undefined) yield* Effect.logInfo("a background task was not reported", { "session.id": sessionID })
    else yield* loop(sessionID, message.info.id)
  })

  /**
   * Stores the report of a background task, unless its turn was reverted or a revert is pending, which a new message
   * would make final. The child session has the result in any case.
   */
  const storeReport = Effect.fnUntraced(function* ({ sessionID, messageID, text }: Report) {
    const call = yield* Effect.orElseSucceed(messages.get({ sessionID, messageID }), () => undefined)
    if (call === undefined || (yield* sessions.get(sessionID)).revert !== undefined) return undefined
    const { user } = latest(yield* messages.filterCompacted(sessionID))
    if (user === undefined) return undefined
    const { variant, ...model } = user.model
    return yield* storeUserMessage({
      ...Struct.pick(user, ["sessionID", "agent", "agentLimit", "tools", "system"]),
      ...withoutAbsent({ variant }),
      model,
      parts: [{ type: "text", text, synthetic: true }]
    })
  })

  const ops: PromptOps = { prompt, report, resolvePromptParts, cancel: runs.cancel }

  const command = Effect.fn("SessionPrompt.command")(function* (input: CommandInput) {
    const { sessionID, command: name } = input
    const message = yield* storeOnce(input, Effect.flatMap(withFailureEvent(sessionID, commandPrompt(input)), store))
    const answer = yield* answerTo(sessionID, message.info.id)
    yield* events.publish(Event.CommandExecuted, {
      name,
      sessionID,
      arguments: input.arguments,
      messageID: answer.info.id
    })
    return answer
  })

  const shell = (input: ShellInput) =>
    Effect.andThen(
      reverts.finish(input.sessionID),
      runs.startShell(input.sessionID, (ready) => withFailureEvent(input.sessionID, runShell(input, ready)))
    )

  const summarize: SessionPrompt["Service"]["summarize"] = Effect.fn("SessionPrompt.summarize")(function* ({
    sessionID,
    model
  }) {
    // Check the model first, because a stored request would still be carried out with the next prompt.
    yield* withFailureEvent(sessionID, providers.getModel(model.providerID, model.modelID))
    const storeRequest = Effect.gen(function* () {
      yield* reverts.cleanup(yield* sessions.get(sessionID))
      const { user } = latest(yield* messages.filterCompacted(sessionID))
      return user && (yield* compaction.create({ ...user, model, auto: false }))
    }).pipe(db.withTransaction, Effect.catchTag("SqlError", Effect.die))
    // Exclusive, because a running turn would take the summary for its answer, and end.
    yield* reverts.finish(sessionID)
    const request = yield* runs.exclusive(sessionID, storeRequest)
    return yield* request === undefined ? lastAssistant(sessionID) : loop(sessionID, request.id)
  })

  const detachSubagents = Effect.fn("SessionPrompt.detachSubagents")(function* (sessionID: string) {
    const subagentJobs = (yield* jobs.list()).filter(({ metadata }) => metadata.parentSessionId === sessionID)
    return (yield* Effect.forEach(subagentJobs, ({ id }) => jobs.promote(id))).includes(true)
  })

  /** Publishes a failure as an event too, because most clients follow only events. */
  const withFailureEvent = <A, E>(sessionID: string, work: Effect.Effect<A, E>) =>
    Effect.tapCause(work, (cause) => {
      if (Cause.hasInterruptsOnly(cause)) return Effect.void
      const error = new NamedError.Unknown({ message: redact(errorMessage(Cause.squash(cause))) }).toObject()
      return events.publish(Event.SessionError, { sessionID, error })
    })

  /** Returns the newest answer, or the prompt if there is none yet. The answer is nearly always the newest message. */
  const lastAssistant = Effect.fnUntraced(function* (sessionID: string) {
    const [newest] = yield* sessions.messages({ sessionID, limit: 1 })
    if (newest === undefined) return yield* new NotFoundError({ message: `Session has no messages: ${sessionID}` })
    if (newest.info.role === "assistant") return newest
    return (
      (yield* sessions.messages({ sessionID, limit: 50 })).findLast(({ info }) => info.role === "assistant") ?? newest
    )
  })

  return SessionPrompt.of({
    prompt,
    createUserMessage,
    loop,
    command,
    shell,
    summarize,
    detachSubagents,
    cancel: runs.cancel
  })
}
