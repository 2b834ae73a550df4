// Switches from the plan agent to the build agent once the user approves the plan.

import { relative } from "node:path"
import { Clock, Effect, Schema } from "effect"
import { generateID } from "#common/identifier.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { plan } from "#server/history/plan.ts"
import { Session } from "#server/history/session/session.ts"
import { Provider } from "#server/provider/provider.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { define } from "#server/tool/define.ts"
import { askUser, Question, QuestionRejectedError } from "#server/tool/question/question.ts"
import type { ToolContext } from "#server/tool/tool.ts"

const description = `Asks the user whether your plan is to be carried out now. Call it when the plan is written to the plan file and no question is open. If the user agrees, the build agent takes over.`

export const PlanExitTool = define(
  "plan_exit",
  Effect.gen(function* () {
    const history = yield* MessageV2
    const providers = yield* Provider
    const question = yield* Question
    const sessions = yield* Session
    return {
      description,
      parameters: Schema.Struct({}),
      jsonSchema: { type: "object", properties: {} },
      execute: Effect.fnUntraced(function* (_: unknown, context: ToolContext) {
        const { sessionID } = context
        const instance = yield* currentInstance
        const path = relative(instance.worktree, plan(yield* sessions.get(sessionID), instance))
        const [answer] = yield* askUser(question, context, [approvalQuestion(path)])
        if (answer?.[0] === "No") return yield* new QuestionRejectedError()

        const [last] = yield* history.since(sessionID, ({ info }) => info.role === "user" && Boolean(info.model))
        const model = (last?.info.role === "user" && last.info.model) || (yield* providers.defaultModel())
        const messageID = generateID("message")
        const time = { created: yield* Clock.currentTimeMillis }
        const text = `The plan at ${path} has been approved, you can now edit files. Execute the plan`
        // The next step of the turn continues with the agent of the newest user message.
        yield* sessions.addMessage({
          info: { id: messageID, sessionID, role: "user", time, agent: "build", model },
          parts: [{ id: generateID("part"), sessionID, messageID, type: "text", text, synthetic: true }]
        })
        return {
          title: "Switching to build agent",
          output: "User approved switching to build agent. Wait for further instructions.",
          metadata: {}
        }
      })
    }
  })
)

const approvalQuestion = (path: string) => ({
  question: `Plan at ${path} is complete. Would you like to switch to the build agent and start implementing?`,
  header: "Build Agent",
  custom: false,
  options: [
    { label: "Yes", description: "Switch to build agent and start implementing the plan" },
    { label: "No", description: "Stay with plan agent to continue refining the plan" }
  ]
})
