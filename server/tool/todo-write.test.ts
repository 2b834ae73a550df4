import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { SessionTodo } from "#server/history/todo.ts"
import { TodoWriteTool } from "#server/tool/todo-write.ts"
import { callTool, folderWith } from "#test/tool.ts"

it.live("stores the whole list and returns how much is left", () =>
  Effect.gen(function* () {
    const stored: unknown[] = []
    const list = Layer.mock(SessionTodo, { update: (input) => Effect.sync(() => void stored.push(input)) })
    const todos = [
      { content: "写引言", status: "in_progress", priority: "high" },
      { content: "Read", status: "completed", priority: "low" }
    ]
    const result = yield* callTool(Effect.provide(TodoWriteTool, list), { todos }, { directory: folderWith() })
    assert.deepInclude(result, { title: "1 todo left", output: "1 todo left" })
    assert.deepInclude(result.metadata, { todos })
    assert.deepEqual(stored, [{ sessionID: "ses_1", todos }])
  })
)
