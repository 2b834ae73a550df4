/*
 * Shows the agent's tasks in a tray with a foldable list under a header with the progress. The
 * parent owns the fold state and the opening progress; both reach the stylesheet as custom
 * properties, so the tray itself keeps no state except whether its list is scrolled. While
 * collapsed, the header also previews one task, chosen by status.
 */
import { createSignal, For, Index, Match, Switch } from "solid-js"
import type { Todo } from "#common/records/session.ts"
import { isEndedTodo } from "#common/tool/todo.ts"
import { Checkbox } from "#renderer/kit/control/checkbox.tsx"
import { AnimatedNumber } from "#renderer/kit/display/text/animated-number.tsx"
import { TextReveal } from "#renderer/kit/display/text/reveal.tsx"
import { TextStrikethrough } from "#renderer/kit/display/text/strikethrough.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { DockTray } from "#renderer/kit/panel/dock-shell.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { FoldHeader, useFoldProgress } from "#renderer/session/dock/fold.tsx"
import "./todo-dock.css"

// Placeholders for the animated numbers, so that the translated sentence determines their positions.
const doneToken = "\0done\0"
const totalToken = "\0total\0"
/**
 * The capturing group makes `split` keep the tokens as pieces. A sentence such as "done of total"
 * with both tokens in place gives "", the done token, " of ", the total token and "".
 */
const tokenPattern = new RegExp(`(${doneToken}|${totalToken})`)

/**
 * Both control points have a y of 1, so the movement starts fast and settles without overshooting.
 */
const EASING = "cubic-bezier(0.34, 1, 0.64, 1)"

export function SessionTodoDock(props: {
  todos: readonly Todo[]
  collapsed: boolean
  onToggle: () => void
  /** How far the dock has opened, from 0 to 1. */
  dockProgress: number
}) {
  const { t } = useLanguage()
  const foldProgress = useFoldProgress(() => props.collapsed)
  // Only `completed` counts as done. A task with any other status adds to the total alone.
  const doneCount = () => props.todos.filter(({ status }) => status === "completed").length

  // `--shut` runs against the progress: a dock opened to 0.25 has 0.75. The progress element has
  // the role of an image with a label, so that assistive technology gets the whole sentence
  // instead of the animated pieces.
  return (
    <DockTray
      data-component="session-todo-dock"
      style={{ "--collapse": foldProgress(), "--shut": 1 - props.dockProgress }}
    >
      <FoldHeader
        label={t(props.collapsed ? "session.todo.expand" : "session.todo.collapse")}
        collapsed={props.collapsed}
        onToggle={props.onToggle}
      >
        <Icon name="checklist" />
        <span
          data-slot="session-todo-progress"
          role="img"
          aria-label={t("session.todo.progress", { done: doneCount(), total: props.todos.length })}
        >
          <For each={t("session.todo.progress", { done: doneToken, total: totalToken }).split(tokenPattern)}>
            {(piece) => (
              <Switch fallback={piece}>
                <Match when={piece === doneToken}>
                  <AnimatedNumber value={doneCount()} />
                </Match>
                <Match when={piece === totalToken}>
                  <AnimatedNumber value={props.todos.length} />
                </Match>
              </Switch>
            )}
          </For>
        </span>
        <div data-slot="session-todo-preview">
          <TextReveal
            text={(props.collapsed && activeTodo(props.todos)?.content) || ""}
            duration={600}
            travel={25}
            spring={EASING}
            springSoft={EASING}
            truncate
          />
        </div>
      </FoldHeader>
      <div data-slot="session-todo-list" inert={props.collapsed}>
        <TodoList todos={props.todos} />
      </div>
    </DockTray>
  )
}

/**
 * `Index` ties each row to its position, so a new array of tasks updates the existing elements.
 * With rows keyed by object, a changed status would create a new row, and the strikethrough would
 * have no earlier state to animate from.
 */
function TodoList(props: { todos: readonly Todo[] }) {
  const [isScrolled, setScrolled] = createSignal(false)
  return (
    <ul data-scrolled={flag(isScrolled())} onScroll={(event) => setScrolled(event.currentTarget.scrollTop > 0)}>
      <Index each={props.todos}>
        {(todo) => (
          <li data-state={todo().status}>
            <Checkbox
              readOnly
              checked={todo().status === "completed"}
              indeterminate={todo().status === "in_progress"}
              icon={todo().status === "in_progress" ? <span data-slot="session-todo-dot" /> : undefined}
            >
              <TextStrikethrough text={todo().content} active={isEndedTodo(todo())} />
            </Checkbox>
          </li>
        )}
      </Index>
    </ul>
  )
}

/**
 * Prefers the running task, then the next pending one, then the last completed one. For completed,
 * completed, pending it returns the third. An empty list gives `undefined`, which the preview
 * turns into an empty text.
 */
const activeTodo = (todos: readonly Todo[]) =>
  todos.find(({ status }) => status === "in_progress") ??
  todos.find(({ status }) => status === "pending") ??
  todos.findLast(({ status }) => status === "completed") ??
  todos[0]
