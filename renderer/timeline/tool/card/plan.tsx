// The cards of the agent's task list, and of its questions to the user.

import { Index, Show } from "solid-js"
import { listOf, recordOf, textOf } from "#common/json.ts"
import { isEndedTodo } from "#common/tool/todo.ts"
import { Checkbox } from "#renderer/kit/control/checkbox.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { BasicTool } from "#renderer/timeline/tool/basic.tsx"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"

/**
 * Starts open. Index keeps the rows by position, so when a task changes its status the existing
 * row is updated in place instead of being built again.
 */
export function TodoCard(props: ToolRendererProps) {
  const { t } = useLanguage()
  // The list in the metadata goes before the one in the input, even when it is empty, because the
  // test is only whether it is an array. "done" ticks the box and enters the count, whereas
  // "ended" only sets the attribute on the text.
  const todos = () =>
    listOf([props.metadata["todos"], props.input["todos"]].find(Array.isArray))
      .map(recordOf)
      .map((todo) => ({
        content: textOf(todo["content"]),
        done: todo["status"] === "completed",
        ended: isEndedTodo(todo)
      }))
  // Two completed tasks out of five give "2/5". An empty list gives no text, rather than "0/0".
  const progress = () => (todos().length > 0 ? `${todos().filter((todo) => todo.done).length}/${todos().length}` : "")
  return (
    <BasicTool {...props} defaultOpen trigger={{ title: t("ui.tool.todos"), subtitle: progress() }}>
      <Show when={todos().length > 0}>
        <div data-slot="tool-list">
          <Index each={todos()}>
            {(todo) => (
              <Checkbox readOnly checked={todo().done}>
                <span data-slot="todo-content" data-completed={todo().ended ? "completed" : undefined}>
                  {todo().content}
                </span>
              </Checkbox>
            )}
          </Index>
        </div>
      </Show>
    </BasicTool>
  )
}

/**
 * Questions come from the input and answers from the metadata, paired by position, so both lists
 * must keep the same order. Until there are answers, the card has only its title line.
 */
export function QuestionCard(props: ToolRendererProps) {
  const { t, plural } = useLanguage()
  const questions = () => listOf(props.input["questions"]).map((entry) => textOf(recordOf(entry)["question"]))
  const answers = () => listOf(props.metadata["answers"])
  const answered = () => answers().length > 0
  // Joins the answers to one question. With the answers [["A", "B"], []], the first question shows
  // A and B with the separator between them, and the second the text for no answer, since joining
  // an empty list gives an empty string.
  const answerTo = (index: number) =>
    listOf(answers()[index]).map(textOf).join(t("ui.messagePart.context.separator")) || t("ui.question.answer.none")
  function subtitle() {
    const count = questions().length
    if (count === 0) return ""
    return answered()
      ? t("ui.question.subtitle.answered", { count })
      : `${count} ${plural("ui.common.question", count)}`
  }
  return (
    <BasicTool {...props} defaultOpen={answered()} trigger={{ title: t("ui.tool.questions"), subtitle: subtitle() }}>
      <Show when={answered()}>
        <dl data-slot="tool-list" data-answers="">
          <Index each={questions()}>
            {(question, index) => (
              <div>
                <dt>{question()}</dt>
                <dd>{answerTo(index)}</dd>
              </div>
            )}
          </Index>
        </dl>
      </Show>
    </BasicTool>
  )
}
