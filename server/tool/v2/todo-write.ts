import { Effect, Schema } from "effect"
import { Todo } from "#common/records/session.ts"
import { SessionTodoV2 } from "#server/history/v2/todo.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { description, parameters, remainingTodosText } from "#server/tool/todo-write.ts"
import { assertPermission, toolLayer, withFailureMessage } from "#server/tool/v2/call.ts"
import { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import { ToolsV2 } from "#server/tool/v2/registry.ts"
import { ToolV2 } from "#server/tool/v2/tool.ts"

export const todoWriteTool = LayerNode.makeLocationNode({
  name: "tool/todowrite",
  layer: toolLayer("todowrite", Effect.gen(make)),
  dependencies: [PermissionV2.node, SessionTodoV2.node, ToolsV2.node]
})

function* make() {
  const list = yield* SessionTodoV2
  const permission = yield* PermissionV2

  return ToolV2.make({
    description,
    input: parameters,
    output: Schema.Struct({ todos: Schema.Array(Todo) }),
    toModelOutput: ({ output: { todos } }) => [{ type: "text", text: remainingTodosText(todos) }],
    execute: ({ todos }, context) =>
      Effect.gen(function* () {
        yield* assertPermission(context, permission, { action: "todowrite", resources: ["*"], save: ["*"] })
        yield* list.update({ sessionID: context.sessionID, todos })
        return { todos }
      }).pipe(withFailureMessage("Unable to update todos"))
  })
}
