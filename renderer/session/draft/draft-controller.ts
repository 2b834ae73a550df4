// The composer of a draft: the model, the project, and the checks before the first prompt is sent.

import { useSearchParams } from "@solidjs/router"
import { createEffect, createSignal, untrack } from "solid-js"
import { DESKTOP_WIDTH } from "#renderer/kit/window-width.ts"
import { useComposerCommands } from "#renderer/prompt/composer/commands.ts"
import { createPromptInputController } from "#renderer/prompt/composer/controls.ts"
import { editorOf, focusEditor } from "#renderer/prompt/composer/handle.ts"
import type { PromptInputOptions } from "#renderer/prompt/editor/use-controller.ts"
import { createPromptModelSelection } from "#renderer/prompt/model/selection.ts"
import { promptLength } from "#renderer/prompt/state/parts.ts"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import type { NewSessionWorkspace } from "#renderer/session/draft/draft-workspace-controller.ts"
import { useResearchExamples } from "#renderer/session/draft/intro.tsx"
import { createPromptProjectControls } from "#renderer/session/draft/project/prompt-project.ts"
import { createNewSessionReadiness } from "#renderer/session/draft/readiness/readiness.ts"
import { withSuggestion } from "#renderer/session/draft/suggestion.ts"
import { useQueryText } from "#renderer/session/route/query.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { useLocal } from "#renderer/state/model/local.ts"
import { useSessionKey } from "#renderer/state/route/session.ts"

/**
 * Must be called while a component is being set up, since it uses contexts and creates effects. It
 * receives only the worktree selection, so the caller creates the workspace controller first.
 */
export function createNewSessionDraftController(worktree: NewSessionWorkspace["selection"]) {
  const local = useLocal()
  const prompt = usePrompt()
  const layout = useLayout()
  const { sessionKey } = useSessionKey()
  const query = useQueryText()
  const [, setSearch] = useSearchParams()

  const model = createPromptModelSelection({ agent: local.agent.current, selectedAgent: local.agent.selected })
  useComposerCommands({ model })
  // `sessionID` yields undefined because a draft has no session yet; its state hangs on
  // `sessionKey` instead.
  const controls = createPromptInputController({ sessionKey, sessionID: () => undefined, model })
  const projectControls = createPromptProjectControls()
  const readiness = createNewSessionReadiness(model.current)
  const isMoving = () => projectControls().managed?.pending ?? false

  // Uses this draft's own editor, because the previous draft's editor may still be visible.
  const [element, setElement] = createSignal<HTMLElement>()
  const restoreFocus = () => focusEditor(editorOf(element()))

  const input: PromptInputOptions = {
    ref: setElement,
    // This and the next getter call their accessor at each read. Plain properties would keep the
    // values from the moment the draft was created.
    get controls() {
      return controls()
    },
    get newSessionWorktree() {
      return worktree.value()
    },
    onNewSessionWorktreeReset: worktree.reset,
    onSubmit: closeSidePanels,
    // The move is checked twice because the readiness check is asynchronous: one may begin while
    // it is awaited. If `pending` is false at first but true afterwards, the result is false.
    beforeSubmit: async () => !isMoving() && (await readiness.beforeSubmit()) && !isMoving()
  }

  /** Closes the side panels in a narrow window, where they would cover the answer. */
  function closeSidePanels() {
    // The comparison is strict, so at exactly `DESKTOP_WIDTH` the panels stay open.
    if (innerWidth < DESKTOP_WIDTH)
      for (const panel of [layout.view(sessionKey).reviewPanel, layout.fileTree]) panel.close()
  }

  // Remembers the text inserted last, so that `withSuggestion` can tell it from the rest of the
  // prompt.
  let lastSuggestion: string | undefined
  function insertSuggestion(text: string) {
    // Must run before the next line, because it needs the previous suggestion and not the new one.
    const parts = withSuggestion(prompt.current(), text, lastSuggestion)
    lastSuggestion = text
    prompt.set(parts, promptLength(parts))
  }

  useResearchExamples((text) => {
    // A click before the prompt is ready is dropped, not queued.
    if (!prompt.ready()) return
    insertSuggestion(text)
    restoreFocus()
  })

  createEffect(() => {
    // Waits for the prompt to be ready and leaves the parameter in the address until then. An
    // absent or empty parameter inserts nothing.
    const text = prompt.ready() && query("prompt")
    if (!text) return
    // Inserting reads the current prompt. Without `untrack` the effect would depend on that
    // content and run again when it changes.
    untrack(() => insertSuggestion(text))
    // Removing the parameter keeps a reload from inserting the text again, and `replace` avoids an
    // extra history entry. The effect then runs once more and stops at the check above.
    setSearch({ prompt: undefined }, { replace: true })
  })

  return {
    input,
    restoreFocus,
    readiness,
    projectControls,
    ready: prompt.ready,
    // Truthy only when the prompt is ready and the editor's element exists. It yields the element
    // itself, so a replaced editor counts as a change.
    canWrite: () => prompt.ready() && element()
  }
}
