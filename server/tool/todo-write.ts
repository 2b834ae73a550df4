import { Effect, Schema } from "effect"
import { Todo } from "#common/records/session.ts"
import { isEndedTodo } from "#common/tool/todo.ts"
import { SessionTodo } from "#server/history/todo.ts"
import { define } from "#server/tool/define.ts"
import type { ToolContext } from "#server/tool/tool.ts"

export const description = `Keeps a structured task list for the current session. It tracks progress, organises work of several steps and shows the user where you are. Each call hands over the whole list.

## When to use
Use it on your own accord when
- the work has three or more distinct steps (not three tool calls for one step),
- the work is not trivial and gains from planning,
- the user gives several tasks or asks for a list,
- new instructions arrive: capture them as todos,
- you start a task: mark it in progress first, one at a time,
- you finish a task: mark it completed, and add the follow-ups that you found on the way.

## When NOT to use
- There is a single straightforward task, or fewer than three trivial steps.
- The request is purely informational or conversational.
- A list would add no order to the work.

## States
- pending: not started
- in_progress: being worked on, exactly one at a time
- completed: finished successfully
- cancelled: no longer needed

## Rules
- Update the states as you go, not in batches.
- Mark a task completed only when the work is really done, with any check that it requires.
- Keep exactly one task in progress while work remains.
- When you are blocked or partly done, keep the task in progress and add one that names what blocks it.
- Keep commands that the user gave word for word.
- Make tasks specific and actionable; split large ones.

## Examples
Use the list:
- "Add a limitations section, update the abstract to match and make sure the document still compiles." Several steps, and the user named the check.
- "Call the patients 'participants' throughout the thesis." The search will show many files; each becomes a task.
- "Write the introduction, draw the three figures and bring the references into the journal's style." Several large tasks.

Skip the list:
- "What does a confidence interval tell?" Only information is asked for.
- "Correct the typo in the title." A single edit.
- "Count the words of the abstract." A single command.

When in doubt, use the list.`

export const parameters = Schema.Struct({
  todos: Schema.Array(Todo).annotate({ description: "The updated todo list" })
})

export const TodoWriteTool = define(
  "todowrite",
  Effect.gen(function* () {
    // Taken once when the tool is built, so that execute itself requires no service from its
    // caller.
    const list = yield* SessionTodo
    return {
      description,
      parameters,
      execute: Effect.fnUntraced(function* ({ todos }: typeof parameters.Type, { sessionID, ask }: ToolContext) {
        // Has to come before the update: a refusal fails the call here, and the stored list stays
        // as it was.
        yield* ask({ permission: "todowrite", patterns: ["*"], always: ["*"], metadata: {} })
        yield* list.update({ sessionID, todos })
        return {
          title: remainingTodosText(todos),
          output: remainingTodosText(todos),
          metadata: { todos }
        }
      })
    }
  })
)

/** The model has just written the list itself, so it isn't repeated. */
export function remainingTodosText(todos: readonly Todo[]) {
  const { length } = todos.filter((todo) => !isEndedTodo(todo))
  return `${length} todo${length === 1 ? "" : "s"} left`
}
