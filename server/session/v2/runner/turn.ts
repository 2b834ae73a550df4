// What the model has done since the user's last prompt, and whether it is getting anywhere.

import { Effect } from "effect"
import { isRecord } from "#common/json.ts"
import type { AssistantMessage, SessionMessage, ToolItem } from "#common/records/v2/message.ts"
import { shouldAskAgain } from "#server/session/loop/final-answer.ts"
import { isStuck } from "#server/session/tool/repetition.ts"
import { assertPermission } from "#server/tool/v2/call.ts"
import type { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import { passRefusalToModel } from "#server/tool/v2/permission/refusal.ts"
import type { ToolContextV2 } from "#server/tool/v2/tool.ts"

const answersIn = (messages: readonly SessionMessage[]) =>
  messages
    .slice(messages.findLastIndex(({ type }) => type === "user") + 1)
    .filter((message) => message.type === "assistant")

/** Whether the model has to be asked again after its newest answer, which `messages` doesn't contain yet. */
export const isCutShort = (messages: readonly SessionMessage[], newest: AssistantMessage) =>
  shouldAskAgain([...answersIn(messages), newest].map(({ content: parts, ...answer }) => ({ ...answer, parts })))

const resultOf = (state: Extract<ToolItem["state"], { readonly status: "completed" | "error" }>) =>
  state.status === "error" ? state.error : state.content

/** Asks the user if the model repeats a call although nothing new comes of it. */
export const askAboutRepetition = Effect.fnUntraced(function* (
  permission: PermissionV2["Service"],
  messages: readonly SessionMessage[],
  context: ToolContextV2,
  call: { readonly tool: string; readonly input: unknown }
) {
  const finished = answersIn(messages)
    .flatMap(({ content }) => content)
    .flatMap((item) =>
      item.type === "tool" && (item.state.status === "completed" || item.state.status === "error")
        ? [{ tool: item.name, input: item.state.input, output: JSON.stringify(resultOf(item.state)) }]
        : []
    )
  // Malformed arguments are stored as an empty object.
  if (!isStuck(finished, { tool: call.tool, input: isRecord(call.input) ? call.input : {} })) return
  const { tool } = call
  yield* assertPermission(context, permission, {
    action: "doom_loop",
    resources: [tool],
    save: [tool],
    metadata: { ...call }
  })
}, passRefusalToModel)
