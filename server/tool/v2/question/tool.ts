/*
 * Offers the model a tool that puts questions to the user and returns the answers. The call first
 * passes the permission rules, then blocks in the question service, and its structured output is
 * finally turned into text for the model.
 */
import { Effect, Schema } from "effect"
import { QuestionAnswer } from "#common/records/question.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { answersText, description, parameters } from "#server/tool/question/tool.ts"
import { assertPermission, toolLayer, withFailureMessage } from "#server/tool/v2/call.ts"
import { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import { QuestionV2 } from "#server/tool/v2/question/question.ts"
import { ToolsV2 } from "#server/tool/v2/registry.ts"
import { ToolV2 } from "#server/tool/v2/tool.ts"

export const questionTool = LayerNode.makeLocationNode({
  name: "tool/question",
  layer: toolLayer("question", Effect.gen(make)),
  dependencies: [PermissionV2.node, QuestionV2.node, ToolsV2.node]
})

function* make() {
  const permission = yield* PermissionV2
  const question = yield* QuestionV2

  return ToolV2.make({
    description,
    input: parameters,
    output: Schema.Struct({ answers: Schema.Array(QuestionAnswer) }),
    toModelOutput: ({ input: { questions }, output: { answers } }) => [
      { type: "text", text: answersText(questions, answers) }
    ],
    execute: Effect.fnUntraced(function* ({ questions }, context) {
      // Comes first, so that a refused call never shows the user a question. The failure message
      // covers this step alone and doesn't replace the error of a dismissed question.
      yield* assertPermission(context, permission, { action: "question", resources: ["*"] }).pipe(
        withFailureMessage("Permission denied: question")
      )
      const { sessionID, assistantMessageID: messageID, toolCallID: callID } = context
      // A dismissed question ends the step, so that the model doesn't go on by guessing.
      return { answers: yield* question.ask({ sessionID, questions, tool: { messageID, callID } }) }
    })
  })
}
