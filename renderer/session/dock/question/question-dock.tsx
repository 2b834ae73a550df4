/*
 * Shows a pending question request in a dock that can be worked by mouse or keyboard. The
 * controller, created from the same props, holds the current question, the choices and the sending
 * state, and this component turns clicks and keys into calls on it. Keys are handled on the dock's
 * own elements, so two effects bring the focus back when the question changes or when sending
 * starts or ends. Option rows are found through the DOM, so their `data-slot` value must match
 * what the options component renders.
 */
import { createEffect, createMemo, Index, on, Show } from "solid-js"
import type { QuestionRequest } from "#common/records/question.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { DockPrompt, onFirstClick } from "#renderer/session/dock/dock-frame.tsx"
import { FoldButton, useFoldProgress } from "#renderer/session/dock/fold.tsx"
import { QuestionOptions } from "#renderer/session/dock/question/options.tsx"
import { createQuestionController } from "#renderer/session/dock/question/question-controller.ts"
import "./question-dock.css"

/**
 * The results are not limited here; `focusRow` does that. From the dock itself, where the row is
 * -1, ArrowDown gives 0, and ArrowUp gives -2, which also ends at the first row.
 */
const ROW_MOVES: Record<string, (row: number) => number> = {
  ArrowDown: (row) => row + 1,
  ArrowRight: (row) => row + 1,
  ArrowUp: (row) => row - 1,
  ArrowLeft: (row) => row - 1,
  Home: () => 0,
  End: () => Infinity
}

export function SessionQuestionDock(props: { request: QuestionRequest; onSubmit: () => void }) {
  const { t } = useLanguage()
  const controller = createQuestionController(props)
  const { state, sending, question } = controller
  const foldProgress = useFoldProgress(() => state.minimized)
  let root!: HTMLDivElement

  // Queried at each call, so the list matches the rows of the question now shown.
  const rows = () => [...root.querySelectorAll<HTMLElement>('button[data-slot="question-option"]')]
  // Moves stop at the ends and don't wrap: with four rows, `Infinity` becomes 3 and -1 becomes 0.
  // Without rows nothing is focused.
  const focusRow = (row: number) => rows()[Math.max(0, Math.min(row, rows().length - 1))]?.focus()

  function onKeyDown(event: KeyboardEvent) {
    if (event.defaultPrevented || isComposing(event) || event.altKey) return
    const hasModifier = event.ctrlKey || event.metaKey
    const row = rows().findIndex((each) => each === event.target)
    // On a footer or progress button, and while an answer is being edited, arrows, Home and End
    // keep their default behaviour.
    const move = !hasModifier && !state.editing && (row >= 0 || event.target === root) && ROW_MOVES[event.key]
    if (move) focusRow(move(row))
    else if (event.key === "Escape") void (event.repeat || controller.reject())
    else if (event.key === "Enter" && hasModifier) void (event.repeat || controller.next())
    else return
    // Also reached when Escape or the submit shortcut is held down: the repeats are swallowed
    // without a second call. Plain Enter returned above, so it still presses the focused button.
    event.preventDefault()
  }

  // Keeps the focus in the dock when the focused row or button is removed or disabled. The keys work only there.
  const tab = createMemo(() => state.tab)
  // `defer` skips the first run, so mounting the dock doesn't move the focus. The options of a
  // minimized dock are inert and can't take it, hence the root.
  createEffect(on(tab, () => (state.minimized ? root.focus() : focusRow(0)), { defer: true }))
  // The check for `body` leaves the focus alone if the user has already put it elsewhere.
  createEffect(on(sending, () => document.activeElement === document.body && root.focus(), { defer: true }))

  const header = (
    <>
      <Icon name="question" />
      <span data-slot="question-header-title">{question().header || t("session.question.title")}</span>
      <Show when={state.choices.length > 1}>
        <span data-slot="question-count">
          {state.tab + 1} / {state.choices.length}
        </span>
        <div data-slot="question-progress">
          <Index each={state.choices}>
            {(_, index) => (
              <button
                type="button"
                data-slot="question-progress-segment"
                data-answered={flag(controller.answered(index))}
                aria-current={index === state.tab ? "step" : undefined}
                aria-label={t("ui.tool.questions.numbered", { number: index + 1 })}
                disabled={sending()}
                onClick={() => controller.goToQuestion(index)}
              />
            )}
          </Index>
        </div>
      </Show>
      <FoldButton
        label={t(state.minimized ? "session.question.restore" : "session.question.minimize")}
        collapsed={state.minimized}
        disabled={sending()}
        onToggle={controller.toggleMinimized}
      />
    </>
  )

  // One button serves as both Next and Submit: it calls `controller.next` in either case, and
  // `isLast` changes only its label and look.
  const footer = (
    <>
      <Button size="small" variant="ghost" aria-keyshortcuts="Escape" disabled={sending()} onClick={controller.reject}>
        {t("session.question.dismiss")}
      </Button>
      <div data-slot="question-footer-actions">
        <Show when={state.tab > 0}>
          <Button size="small" disabled={sending()} onClick={() => controller.goToQuestion(state.tab - 1)}>
            {t("ui.common.back")}
          </Button>
        </Show>
        <Button
          size="small"
          variant={controller.isLast() ? "contrast" : "neutral"}
          aria-keyshortcuts="Meta+Enter Control+Enter"
          disabled={!controller.canContinue()}
          onClick={onFirstClick(controller.next)}
        >
          {t(controller.isLast() ? "ui.common.submit" : "ui.common.next")}
        </Button>
      </div>
    </>
  )

  // Minimizing keeps the options mounted but inert, so `--hidden` can animate them, while the
  // question text stays outside the folded part. `Infinity` puts the focus on the last row once
  // the custom answer closes.
  return (
    <div data-component="session-question-dock" data-minimized={flag(state.minimized)}>
      <DockPrompt
        kind="question"
        label={t("session.question.title")}
        ref={(element) => (root = element)}
        header={header}
        request={<p data-slot="question-text">{question().question}</p>}
        footer={footer}
        onKeyDown={onKeyDown}
      >
        <div data-slot="question-options" inert={state.minimized} style={{ "--hidden": foldProgress() }}>
          <p data-slot="question-hint">{t(question().multiple ? "ui.question.multiHint" : "ui.question.singleHint")}</p>
          <QuestionOptions controller={controller} onCustomClosed={() => focusRow(Infinity)} />
        </div>
      </DockPrompt>
    </div>
  )
}
