// Adds notes to the user's messages that remind an agent of its mode: planning, or acting after a plan.

import { dirname } from "node:path"
import { Context, Effect, Layer } from "effect"
import { generateID } from "#common/identifier.ts"
import { isInterjection } from "#common/phrases/interjection.ts"
import type { AgentInfo } from "#common/records/agent.ts"
import type { StoredMessage, TextPart } from "#common/records/message.ts"
import type { Session as SessionRecord } from "#common/records/session.ts"
import { isNewer } from "#server/history/latest.ts"
import { plan } from "#server/history/plan.ts"
import { Session } from "#server/history/session/session.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

/**
 * Adds mode reminders to a conversation's history in one of two ways, chosen by a runtime flag.
 * Without the experimental plan mode, they are derived anew from the prompts at each call, and
 * nothing is stored. With it, the current agent is compared with the one that gave the last
 * answer, and only a switch into or out of planning yields a note, which is saved to the session
 * and appended to the newest user message. Either way the caller's messages stay as they are, and
 * changed ones are copies.
 */
interface Input {
  readonly messages: readonly StoredMessage[]
  readonly agent: AgentInfo
  readonly session: SessionRecord
}

export class SessionReminders extends Context.Service<
  SessionReminders,
  {
    /** Returns the history with its reminders. Only the experimental plan mode stores them. */
    readonly apply: (input: Input) => Effect.Effect<readonly StoredMessage[]>
  }
>()("@kestrune/SessionReminders") {
  static readonly layer = Layer.effect(SessionReminders, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: SessionReminders,
    layer: SessionReminders.layer,
    dependencies: [FSUtil.node, RuntimeFlags.node, Session.node]
  })
}

function* make() {
  const fs = yield* FSUtil
  const sessions = yield* Session
  // Read once when the layer is built, so a service keeps to one of the two ways for its lifetime.
  const { experimentalPlanMode } = yield* RuntimeFlags

  const apply = Effect.fn("SessionReminders.apply")(function* (input: Input) {
    const { messages } = input
    if (!experimentalPlanMode) return withReminders(messages)
    // The last user message is taken by position, even if assistant messages follow it. Without
    // one the index is -1, the lookup gives undefined, and the history is returned unchanged.
    const index = messages.findLastIndex(({ info }) => info.role === "user")
    const user = messages[index]
    if (user === undefined) return messages
    const text = yield* modeChangeReminder(input)
    if (text === undefined) return messages

    const part = reminderPart(user, text)
    // The same part is stored and returned, so its identifier in this request matches the stored
    // one. Once an answer of the current agent is in the history, modeChangeReminder finds no
    // change any more and adds no second note.
    yield* sessions.updatePart(part)
    return messages.with(index, { ...user, parts: [...user.parts, part] })
  })

  const modeChangeReminder = Effect.fnUntraced(function* ({ messages, agent, session }: Input) {
    // Summaries are skipped, so the agent that a summary carries can't pass for a change of mode.
    const last = messages.findLast(({ info }) => info.role === "assistant" && info.summary !== true)
    const isPlanning = agent.name === "plan"
    // Only planning or not planning counts, so a switch between two other agents gives no note.
    // Without an earlier answer the right side is false: a first step by "plan" gets the reminder,
    // and one by "build" gets none.
    if (isPlanning === (last?.info.agent === "plan")) return undefined

    const path = plan(session, yield* currentInstance)
    // A failed check counts as a missing file, so it can't stop the turn.
    const exists = yield* Effect.orElseSucceed(fs.exists(path), () => false)
    // On leaving plan mode, the path is mentioned only if the file was found, so that the agent
    // isn't sent after a plan that was never written.
    if (!isPlanning) {
      const hint = `A plan file exists at ${path}. You should execute on the plan defined within it`
      const reminder = planModeEnded(agent.name)
      return exists ? `${reminder}\n\n${hint}` : reminder
    }
    // Only the folder is made here, and the file is left to the agent. A failure becomes a defect,
    // because apply declares no error that it could return.
    if (!exists) yield* Effect.orDie(fs.ensureDir(dirname(path)))
    return planModeReminder(
      exists
        ? `A plan file already exists at ${path}. You can read it and make incremental edits using the edit tool.`
        : `No plan file exists yet. You should create your plan at ${path} using the write tool.`
    )
  })

  return SessionReminders.of({ apply })
}

/**
 * Each prompt names the agent that answers it, so its reminder is the same in all later requests. Otherwise, providers
 * wouldn't find the conversation in their prompt cache.
 */
function withReminders(history: readonly StoredMessage[]) {
  // Keyed by message, because the loop below runs in sorted order while the result keeps the order
  // of the history.
  const reminders = new Map<string, string>()
  // Prompts for build, plan, plan, build, build get nothing, the plan reminder twice, the note
  // that planning has ended, and nothing again.
  let isPlanning = false
  // A summary and its request are placed before older prompts.
  for (const { info, parts } of history.toSorted((one, other) => (isNewer(one.info, other.info) ? 1 : -1))) {
    // Interjections get no reminder and leave isPlanning alone, so a change of agent across one is
    // still noticed at the next ordinary prompt.
    if (info.role !== "user" || isInterjection(parts)) continue
    // The old value has to be saved before it is overwritten, since the end of planning shows only
    // in the two together.
    const wasPlanning = isPlanning
    isPlanning = info.agent === "plan"
    if (isPlanning) reminders.set(info.id, PLAN_REMINDER)
    else if (wasPlanning) reminders.set(info.id, planModeEnded(info.agent))
  }
  // Messages without a reminder are passed on as the same objects. An added part gets a new
  // identifier at each call, but its text stays the same.
  return history.map((message) => {
    const text = reminders.get(message.info.id)
    return text === undefined ? message : { ...message, parts: [...message.parts, reminderPart(message, text)] }
  })
}

/**
 * Both identifiers come from the message, so the part names the message that it is appended to.
 */
const reminderPart = ({ info: { id: messageID, sessionID } }: StoredMessage, text: string): TextPart => ({
  id: generateID("part"),
  sessionID,
  messageID,
  type: "text",
  text,
  synthetic: true
})

/**
 * Used without the experimental mode, where no plan file is named, so it forbids every edit. The
 * text has no variable parts, which keeps it the same across requests.
 */
const PLAN_REMINDER = `<system-reminder>
# Plan mode

Plan mode is active: this is a read-only phase. Editing or changing any file, or changing the system, is strictly forbidden. That includes writing files through the shell, with sed, tee, echo, cat, cp, mv or any other command: commands may only read and inspect. This constraint overrides all other instructions, even a direct request of the user to edit.

## Your responsibility

Think, read, search and send explore agents, to build a plan that is complete and yet concise. Ask the user where something is unclear, and for an opinion where there is a trade-off.

You may ask questions at any point. Make no large assumptions about what the user wants.

## Important

The user does not want anything carried out yet. Make no edits, use no tool that is not read-only (no changes of configuration, no commits), and change nothing on the system. This supersedes any other instruction.
</system-reminder>`

/**
 * Both ways use this note. Since the agent's name is part of it, withReminders passes the agent of
 * the prompt itself and not that of the current step.
 */
const planModeEnded = (agent: string) => `<system-reminder>
Your operational mode has changed from plan to ${agent}.
The restrictions of plan mode no longer apply. You may use all of your tools, also to change files and run commands.
</system-reminder>`

/**
 * The text refers to a plan file "named below", so planInfo has to contain its path. Tools such as
 * plan_exit are mentioned by name, so renaming one means changing this text as well.
 */
const planModeReminder = (planInfo: string) => `<system-reminder>
Plan mode is active. The user does not want anything carried out yet. Make no edits, except to the plan file named below; use no tool that is not read-only (no changes of configuration, no commits), and change nothing on the system. This supersedes any other instruction.

## The plan file

${planInfo}
Build the plan step by step, by writing or editing this file. It is the only file that you may edit.

## Workflow

### Phase 1: Initial understanding
Understand the request by reading the project and asking questions. Use only explore subagents in this phase.
1. Launch up to three explore agents in parallel, in one message. One is enough when the task is confined to known files or is a small change. Use several when its scope is uncertain or spans several areas, and give each a search of its own. Use as few as you can: usually one.
2. Then clear up what is ambiguous with the question tool.

### Phase 2: Design
Launch general agents to design the implementation, at most one in parallel. Launch at least one, unless the task is trivial: a typo, a change of one line, a simple renaming.

Several perspectives help when a task touches many parts, is a large restructuring, or has many edge cases. For example:
- a new feature: simplicity, performance, maintainability
- a bug fix: root cause, workaround, prevention
- a refactoring: smallest change, cleanest structure

The agent's prompt has to hold the background from phase 1 with file names and code paths, the requirements and constraints, and the request for a detailed plan.

### Phase 3: Review
1. Read the critical files that the agents have named.
2. Check that their plans match what the user has asked for.
3. Clear up the remaining questions with the question tool.

### Phase 4: Final plan
Write only the approach that you recommend to the plan file: short enough to scan, detailed enough to carry out. Give the paths of the files to change, and add a section on verification that says how to test the change from end to end.

### Phase 5: Ending
At the very end of your turn, call the plan_exit tool. A turn ends only with a question to the user or with that call. The question tool is for clarifications and plan_exit asks for approval of the plan, so never use the question tool to ask whether the plan is acceptable.

You may ask questions at any point. Make no large assumptions about what the user wants.
</system-reminder>`
