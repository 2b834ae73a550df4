// Notes on the user's newest message that remind an agent of its mode: planning, or acting after a plan.

import { dirname } from "node:path"
import { Context, Effect, Layer } from "effect"
import type { AgentInfo } from "#common/agent.ts"
import { generateID } from "#common/identifier.ts"
import type { StoredMessage, TextPart } from "#common/message.ts"
import type { Session as SessionRecord } from "#common/session.ts"
import { plan } from "#server/history/plan.ts"
import { Session } from "#server/history/session/session.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import { BUILD_SWITCH, PLAN_REMINDER, planModeReminder } from "#server/session/reminders/text.ts"

/**
 * Appends at most one mode reminder to the newest user message, in a copy of the history. Without
 * the experimental plan mode, the note is worked out at every call from the agent and the earlier
 * answers, and is never stored. With it, a note appears only when the agent starts or stops
 * planning compared with the last answer, and it is saved to the session as well.
 */
interface Input {
  readonly messages: readonly StoredMessage[]
  readonly agent: AgentInfo
  readonly session: SessionRecord
}

export class SessionReminders extends Context.Service<
  SessionReminders,
  {
    /** The history with the reminder that this step needs. Only the experimental plan mode stores it. */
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
  const { experimentalPlanMode } = yield* RuntimeFlags

  const apply = Effect.fn("SessionReminders.apply")(function* (input: Input) {
    const { messages } = input
    const index = messages.findLastIndex(({ info }) => info.role === "user")
    const user = messages[index]
    // Without a user message there is nothing to attach a note to, and the mode isn't even looked
    // at.
    if (user === undefined) return messages
    const text = experimentalPlanMode ? yield* atChangeOfMode(input) : atEveryStep(input)
    if (text === undefined) return messages

    const { id: messageID, sessionID } = user.info
    const part: TextPart = { id: generateID("part"), sessionID, messageID, type: "text", text, synthetic: true }
    // The notes of atEveryStep must stay out of the store: they are made again at each call, so
    // copies would pile up on the message.
    if (experimentalPlanMode) yield* sessions.updatePart(part)
    return messages.with(index, { ...user, parts: [...user.parts, part] })
  })

  const atChangeOfMode = Effect.fnUntraced(function* ({ messages, agent, session }: Input) {
    const last = messages.findLast(({ info }) => info.role === "assistant" && info.summary !== true)
    const isPlanning = agent.name === "plan"
    // If "plan" answered last and "build" runs now, false meets true and the code goes on. Without
    // any answer, only "plan" gets past this line.
    if (isPlanning === (last?.info.agent === "plan")) return undefined

    const path = plan(session, yield* currentInstance)
    // An error during the check is treated like a missing file.
    const exists = yield* Effect.orElseSucceed(fs.exists(path), () => false)
    if (!isPlanning) {
      const hint = `A plan file exists at ${path}. You should execute on the plan defined within it`
      return exists ? `${BUILD_SWITCH}\n\n${hint}` : BUILD_SWITCH
    }
    // The folder has to exist before the agent is told to write its plan there.
    if (!exists) yield* Effect.orDie(fs.ensureDir(dirname(path)))
    return planModeReminder(
      exists
        ? `A plan file already exists at ${path}. You can read it and make incremental edits using the edit tool.`
        : `No plan file exists yet. You should create your plan at ${path} using the write tool.`
    )
  })

  return SessionReminders.of({ apply })
}

function atEveryStep({ messages, agent }: Input) {
  if (agent.name === "plan") return PLAN_REMINDER
  // Any earlier answer by "plan" counts, not just the last one, so "build" keeps getting the note
  // at later steps, too. It has to, because the note of the previous step wasn't stored.
  const hasPlanned = messages.some(({ info }) => info.role === "assistant" && info.agent === "plan")
  // Agents other than "plan" and "build" get no note, even after planning.
  return agent.name === "build" && hasPlanned ? BUILD_SWITCH : undefined
}
