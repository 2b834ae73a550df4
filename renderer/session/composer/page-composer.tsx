// Connects the state of the session page with the docks and the editor.

import { type Accessor, createEffect, createMemo, createSignal, on } from "solid-js"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { useComposerCommands } from "#renderer/prompt/composer/commands.ts"
import { createPromptInputController } from "#renderer/prompt/composer/controls.ts"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"
import type { PromptInputOptions } from "#renderer/prompt/editor/use-controller.ts"
import { promptLength } from "#renderer/prompt/state/parts.ts"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import type { SessionPageActions } from "#renderer/session/actions/session-actions.ts"
import { createSessionComposerController } from "#renderer/session/composer/composer-state.ts"
import { focusEditorAfterCopy } from "#renderer/session/composer/copied-passage.ts"
import { PromptEditor } from "#renderer/session/composer/editor.tsx"
import { createSessionComposerRegionController } from "#renderer/session/composer/region-controller.ts"
import { SessionComposerRegion } from "#renderer/session/composer/region.tsx"
import { createTypeToFocus, focusAfterIdleClick } from "#renderer/session/composer/type-to-focus.ts"
import { useData } from "#renderer/state/directory/data.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import { useSync } from "#renderer/sync/sync.ts"

interface PageComposerInput {
  /** The timeline with the composer. */
  element: Accessor<HTMLElement | undefined>
  actions: SessionPageActions
  /** Whether the timeline has loaded. */
  ready: Accessor<boolean>
  centered: Accessor<boolean>
  scroll: {
    /** Makes the timeline follow the newest output again. */
    resume: () => void
    element: Accessor<HTMLElement | undefined>
    markGesture: (element: HTMLElement) => void
  }
}

export function createSessionPageComposer({ actions, scroll, ...page }: PageComposerInput) {
  const { params, sessionKey, view } = useSessionLayout()
  const prompt = usePrompt()
  const data = useData()
  const sync = useSync()
  const dialog = useDialog()
  const { followups } = actions
  const sessionID = createMemo(() => params.id)
  const state = createSessionComposerController()
  const controls = createPromptInputController({ sessionKey, sessionID })
  useComposerCommands()

  // Events contain only changes, so a task list from before the session was opened has to be loaded.
  const isWorking = createMemo(() => sync().data.session_working(sessionID() ?? ""))
  createEffect(
    on([sessionID, isWorking], ([id, isWorking]) => {
      if (id && isWorking) sync().session.todo(id).catch(logFailure("load the task list"))
    })
  )

  const focusPrompt = () => focusEditor(activeEditor(), prompt.cursor() ?? promptLength(prompt.current()))

  function Editor() {
    const options: PromptInputOptions = {
      get controls() {
        return controls()
      },
      get edit() {
        return followups.edit()
      },
      // Waits for a running revert, which would otherwise also revert this prompt.
      get beforeSubmit() {
        const move = actions.pendingMove()
        return move && (() => move)
      },
      onEditLoaded: followups.clearEdit,
      shouldQueue: followups.shouldQueue,
      onQueue: followups.add,
      onAbort: followups.pause,
      onSubmit: scroll.resume
    }
    return <PromptEditor {...options} docked />
  }

  function createRegion() {
    const controller = createSessionComposerRegionController({
      ...page,
      state,
      sessionKey,
      sessionID,
      prompt,
      todo: createTodoFold(() => view().todoCollapsed),
      followup: followups.dock,
      revert: actions.revertDock,
      onResponseSubmit: scroll.resume,
      openParent() {
        const parentID = controller.parentID()
        if (parentID) data.navigateToSession?.(parentID)
      }
    })

    // Focuses the editor when a focused dock disappears, because an input method needs a focused field.
    const dockState = createMemo(() =>
      [state.blocked(), followups.dock()?.items.length, actions.revertDock()?.items.length].join()
    )
    const reclaimFocus = () => document.activeElement === document.body && !getSelection()?.toString() && focusPrompt()
    createEffect(on(dockState, () => queueMicrotask(reclaimFocus), { defer: true }))

    return <SessionComposerRegion controller={controller} promptInput={<Editor />} />
  }

  const places = { scroller: scroll.element, editor: () => activeEditor()?.element, focusEditor: focusPrompt }
  const { recordPlace, handleKeyDown } = createTypeToFocus({
    ...places,
    isDialogOpen: () => Boolean(dialog.active),
    conversation: page.element,
    markScrollGesture: scroll.markGesture
  })
  focusEditorAfterCopy(places)

  // An input method needs a focused field: the first letter of a Chinese word would otherwise stay Latin.
  const handleClick = (event: MouseEvent) => focusAfterIdleClick(event, scroll.element(), focusPrompt)

  return { createRegion, recordPlace, handleKeyDown, handleClick, focusPrompt }
}

/** While the composer floats over a document, the task list starts collapsed, and the choice isn't stored. */
function createTodoFold(storedState: () => { get(): boolean; set(collapsed: boolean): void }) {
  const workbench = useShellSidebar()
  const [isOpened, setOpened] = createSignal(false)
  const isFloating = () => Boolean(workbench?.immersive?.enabled())
  const collapsed = () => (isFloating() ? !isOpened() : storedState().get())
  return { collapsed, onToggle: () => void (isFloating() ? setOpened(collapsed()) : storedState().set(!collapsed())) }
}
