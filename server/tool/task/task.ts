// The tool that lets a subagent work on a task in a child session.

import { Cause, Effect, Schema, Struct } from "effect"
import { generateID } from "#common/identifier.ts"
import type { AgentInfo } from "#common/records/agent.ts"
import type { StoredMessage, UserMessage } from "#common/records/message.ts"
import type { PermissionRuleset } from "#common/records/permission.ts"
import { Agent } from "#server/config/agent/agent.ts"
import { denyEdits } from "#server/config/agent/built-in.ts"
import { Config } from "#server/config/config.ts"
import { evaluate, fromConfig, rulesFor } from "#server/config/permission/rule.ts"
import { latest } from "#server/history/latest.ts"
import { redact } from "#server/history/redact.ts"
import { Session } from "#server/history/session/session.ts"
import { BackgroundJob } from "#server/runtime/background-job.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import { ToolCallError } from "#server/tool/call-error.ts"
import { define } from "#server/tool/define.ts"
import type { PromptOps } from "#server/tool/task/prompt-ops.ts"
import {
  BACKGROUND_STARTED,
  BACKGROUND_UPDATED,
  backgroundDescription,
  description,
  renderOutput
} from "#server/tool/task/text.ts"
import type { ToolContext } from "#server/tool/tool.ts"
import { Truncate } from "#server/tool/truncate.ts"

const describedText = (description: string) => Schema.String.annotate({ description })

const baseFields = {
  description: describedText("A short (3-5 words) description of the task"),
  prompt: describedText("The task for the agent to perform"),
  subagent_type: describedText("The type of specialized agent to use for this task"),
  task_id: Schema.optionalKey(
    describedText(
      "This should only be set if you mean to resume a previous task (you can pass a prior task_id and the task will continue in the same session of the subagent as before instead of creating a fresh one)"
    )
  ),
  command: Schema.optionalKey(describedText("The command that triggered this task"))
}
/**
 * Kept apart from baseFields because the tool offers it only if the flag for background subagents
 * is set. The Task type has it in either case, so execute treats an absent value as false.
 */
const background = Schema.optionalKey(
  Schema.Boolean.annotate({
    description:
      "Run the agent in the background. You will be notified when it completes. DO NOT sleep, poll, or proactively check on its progress"
  })
)
type Task = Schema.Struct.Type<typeof baseFields & { readonly background: typeof background }>

export const TaskTool = define(
  "task",
  Effect.gen(function* () {
    const agents = yield* Agent
    const config = yield* Config
    const jobs = yield* BackgroundJob
    const sessions = yield* Session
    const truncate = yield* Truncate
    const { experimentalBackgroundSubagents: hasBackground } = yield* RuntimeFlags

    // Settles who may run and in which session, then starts a job or adds the prompt to the
    // running one, and waits until the job ends or goes to the background. The checks come before
    // childSession, so a refused call neither creates a session nor changes the rules of one.
    const execute = Effect.fnUntraced(function* (task: Task, context: ToolContext) {
      const ops = context.extra.promptOps
      const { user } = latest(context.messages)
      // promptOps runs the subagent, and the user message supplies its default model and disabled
      // tools. The model can't correct their absence, hence a defect and no ToolCallError.
      if (ops === undefined || user === undefined) return yield* Effect.die(new Error("a task outside of a turn"))
      const name = task.subagent_type
      const subagent = yield* agents.get(name)
      // Comes before the question, so that the user isn't asked about an agent that doesn't exist.
      if (subagent === undefined)
        return yield* new ToolCallError({ reason: "noAgent", message: `Unknown agent type: ${name}` })
      // A chosen agent skips the question below, and its run gets no agentLimit from the caller's
      // rules. An absent list counts as not chosen.
      const isChosen = context.extra.chosenAgents?.includes(name) === true
      if (!isChosen) {
        const metadata = Struct.pick(task, ["description", "subagent_type"])
        yield* context.ask({ permission: "task", patterns: [name], always: ["*"], metadata })
      }

      const sessionID = yield* childSession(context, task, subagent)
      const title = task.description
      const metadata = { sessionId: sessionID, parentSessionId: context.sessionID }
      yield* context.metadata({ title, metadata })

      // A session has at most one job, with the session's id. A new prompt joins the job that is running.
      const work = runSubagent(ops, {
        sessionID,
        prompt: task.prompt,
        subagent,
        request: user,
        ...(!isChosen && { agentLimit: context.rules })
      })
      // The run is a lazy effect, so the same value can go to either call. If start returns false,
      // a job with this id is running and extend adds the prompt to it. If extend returns false
      // too, the job ended between the two calls, and the model is told to try again.
      const isNew = yield* jobs.start({ id: sessionID, background: task.background === true, metadata }, work)
      if (!isNew && !(yield* jobs.extend(sessionID, work))) {
        return yield* new ToolCallError({
          reason: "subagent",
          message: `The task ${sessionID} has just ended. Send the prompt again.`
        })
      }
      // An undefined outcome means that the job was promoted and goes on in the background.
      // Interrupting the call cancels the job only during this wait, not once the call has
      // returned.
      const outcome = yield* Effect.raceFirst(jobs.waitForPromotion(sessionID), jobs.wait(sessionID)).pipe(
        Effect.onInterrupt(() => jobs.cancel(sessionID))
      )

      if (outcome === undefined) {
        // Only the call that started the job forks notify, so further prompts to the same job
        // don't add reports. The fiber belongs to the scope of the instance because it has to
        // outlast this call.
        if (isNew) yield* Effect.forkIn(notify(ops, context, sessionID, title), (yield* currentInstance).scope)
        const progressNote = isNew
          ? { summary: "Background task started", text: BACKGROUND_STARTED }
          : { summary: "Background task updated", text: BACKGROUND_UPDATED }
        const output = renderOutput({ sessionID, state: "running", ...progressNote })
        return { title, metadata: { ...metadata, background: true, jobId: sessionID }, output }
      }
      // The user has stopped this session or the subagent's.
      if (outcome.status === "cancelled") return yield* Effect.interrupt
      if (outcome.status === "error") return yield* new ToolCallError({ reason: "subagent", message: outcome.text })
      return { title, metadata, output: renderOutput({ sessionID, state: "completed", text: outcome.text }) }
    })

    /** Returns the session to resume or a new one, with the permission rules that the caller has now. */
    const childSession = Effect.fnUntraced(function* (caller: ToolContext, task: Task, { name }: AgentInfo) {
      const parentID = caller.sessionID
      const { agent } = (yield* config.getWithoutFolder()) ?? (yield* config.get())
      // Takes only the rules under the subagent's own name, or an empty list. Rules for all agents
      // would pass for an exemption written for this subagent, both in readOnlyRules and in
      // deriveSubagentSessionPermission.
      const subagentRules = fromConfig(agent?.[name]?.permission ?? {})
      const permission = deriveSubagentSessionPermission({
        subagent: { permission: subagentRules },
        parentSessionPermission: [
          ...((yield* sessions.get(parentID)).permission ?? []),
          ...readOnlyRules(caller, subagentRules)
        ]
      })
      if (!task.task_id) {
        const title = `${task.description} (@${name} subagent)`
        return (yield* sessions.create({ parentID, title, agent: name, permission })).id
      }
      // Only child sessions can be resumed: the model must not write to other conversations.
      const child = (yield* sessions.children(parentID)).find(({ id }) => id === task.task_id)
      if (child === undefined) {
        const message = `This session has no task ${task.task_id}. Leave task_id out to start a new one.`
        return yield* new ToolCallError({ reason: "invalid", message })
      }
      // The caller's rules may have changed since the child's last run. This happens before the
      // job is started or extended, so the new prompt doesn't run under the old ones.
      yield* sessions.setPermission({ sessionID: child.id, permission })
      return child.id
    })

    /** Reports the result of a background task to the calling session. */
    const notify = Effect.fn("TaskTool.notify")(
      function* (ops: PromptOps, caller: ToolContext, sessionID: string, title: string) {
        const outcome = yield* jobs.wait(sessionID)
        // A cancelled task ends without a report, just as a cancelled call in the foreground gives
        // no result.
        if (outcome.status === "cancelled") return
        const summary = `Background task ${outcome.status === "error" ? "failed" : "completed"}: ${title}`
        // The report isn't a return value of execute, so its text is truncated here. The tags are
        // put around it afterwards and so stay whole. The caller's rules decide whether the notice
        // advises delegation.
        const { content } = yield* truncate.output(outcome.text, {}, { permission: caller.rules })
        const text = renderOutput({ sessionID, state: outcome.status, summary, text: content })
        yield* ops.report({ sessionID: caller.sessionID, messageID: caller.messageID, text })
      },
      Effect.catchCause((cause) =>
        Cause.hasInterruptsOnly(cause)
          ? Effect.void
          : Effect.logWarning("failed to report a background task", { cause: redact(Cause.pretty(cause)) })
      )
    )

    return {
      description: hasBackground ? `${description}\n\n${backgroundDescription}` : description,
      parameters: Schema.Struct(hasBackground ? { ...baseFields, background } : baseFields),
      execute
    }
  })
)

/**
 * An agent that may not edit files must not do so through a subagent either. Exception: the user has written edit rules
 * for the subagent, and the caller is not the plan agent.
 */
function readOnlyRules({ agent, rules }: ToolContext, subagentRules: PermissionRuleset) {
  // Example: a caller that may not edit starts a subagent without edit rules, which gets
  // denyEdits. If the subagent has an edit rule of its own, nothing is added. A plan caller that
  // may not edit passes denyEdits on in both cases.
  const isExempt = agent !== "plan" && rulesFor("edit", subagentRules).length > 0
  return evaluate("edit", "*", rules).action === "deny" && !isExempt ? denyEdits : []
}

/**
 * Names the task_id, so that the caller can resume the session after a failure.
 */
const subagentFailed = (sessionID: string, reason: string) =>
  new ToolCallError({ reason: "subagent", message: `Subagent failed (task_id: ${sessionID}): ${reason}` })

/**
 * Inherits the parent's denials, and its rules for folders outside the project. Also denies subtasks and the todo list,
 * unless the subagent has rules for them.
 */
const deriveSubagentSessionPermission = (input: {
  /** Only the rules written for this subagent, without those for all agents. */
  readonly subagent: Pick<AgentInfo, "permission">
  readonly parentSessionPermission: PermissionRuleset
}): PermissionRuleset => [
  ...input.parentSessionPermission.filter(
    ({ permission, action }) => permission === "external_directory" || action === "deny"
  ),
  ...["todowrite", "task"]
    .filter((name) => !input.subagent.permission.some(({ permission }) => permission === name))
    .map((permission) => ({ permission, pattern: "*", action: "deny" as const }))
]

interface Assignment extends Pick<UserMessage, "agentLimit"> {
  readonly sessionID: string
  readonly prompt: string
  readonly subagent: AgentInfo
  /** The user message of the calling turn. Its disabled tools stay disabled; its model is the default. */
  readonly request: UserMessage
}

/** Returns the last text of the subagent. Interruption cancels its session. */
const runSubagent = Effect.fn("TaskTool.runSubagent")(
  function* (ops: PromptOps, { sessionID, prompt, subagent, request, ...limit }: Assignment) {
    // The subagent's model replaces that of the request as a whole, so the variant of one is never
    // combined with the other. It is split off because prompt takes it as a separate field.
    const { variant, ...chosen }: UserMessage["model"] = subagent.model ?? request.model
    const result = yield* ops
      .prompt({
        sessionID,
        messageID: generateID("message"),
        agent: subagent.name,
        model: chosen,
        ...(variant !== undefined && { variant }),
        ...Struct.pick(request, ["tools"]),
        ...limit,
        parts: yield* ops.resolvePromptParts(prompt)
      })
      .pipe(Effect.mapError((error) => subagentFailed(sessionID, errorMessage(error))))
    // prompt can succeed with a message that records a failure. Without this check, an aborted run
    // would look like a completed one.
    const failure = failureOf(result)
    if (failure !== undefined) return yield* subagentFailed(sessionID, failure)
    return result.parts.findLast((part) => part.type === "text")?.text ?? ""
  },
  (run, ops, { sessionID }) => Effect.onInterrupt(run, () => ops.cancel(sessionID))
)

/**
 * Returns why a run failed, or undefined if it didn't. An error of the message itself takes
 * precedence over those of its tool calls.
 */
function failureOf({ info, parts }: StoredMessage) {
  // A run that is cancelled before its first step returns the user message.
  if (info.role === "user") return "Aborted"
  if (info.error !== undefined) return "message" in info.error.data ? info.error.data.message : info.error.name
  // flatMap filters and also narrows the type to failed states. If several calls failed, the error
  // of the last one is returned.
  const failed = parts.flatMap((part) => (part.type === "tool" && part.state.status === "error" ? [part.state] : []))
  return failed.at(-1)?.error
}
