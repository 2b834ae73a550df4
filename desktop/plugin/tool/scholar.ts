// The tools for talking with the cloud's simulated scholars. Each discussion costs money, and its state is shown while
// it runs.

import { scholarChatSchema, scholarRoundtableSchema } from "#desktop/cloud/scholar/discussion.ts"
import type { ScholarRunState } from "#desktop/cloud/scholar/state.ts"
import { askToWrite, tool, type ToolScope } from "#desktop/plugin/tool/tool.ts"

const RULES = `It costs the user coins, so start only what they have asked for, and never start again what has not ended as "completed": tell them its notices. No real scholar has said any of it: say so when you report it.
conversation_id: from an earlier answer, to go on with the same scholars.`

export const scholarChat = tool({
  description: `Asks the simulated avatar of one scholar. scholar_id: the scholar's profile id.\n${RULES}`,
  args: scholarChatSchema.shape,
  ask: (request) => askToWrite("metered:scholar.chat", request),
  call: (request, scope) => scope.client.scholarChat(request, createStatePublisher(scope), scope.options)
})

export const scholarRoundtable = tool({
  description: `Has several simulated scholars discuss a topic. quorvel_action with scholar.roundtable_config gives the styles and the most rounds and participants, and scholar.participant tells who may take part.\n${RULES}`,
  args: scholarRoundtableSchema.shape,
  ask: (request) => askToWrite("metered:scholar.roundtable", request),
  call: (request, scope) => scope.client.scholarRoundtable(request, createStatePublisher(scope), scope.options)
})

/** Publishes each state. The last one is also the call's result. */
const createStatePublisher =
  ({ publish }: ToolScope) =>
  (_: unknown, state: ScholarRunState) =>
    publish({ quorvel_scholar: state })
