// The timeline of a session, with the composer below.

import { type Accessor, createEffect, Match, on, onCleanup, onMount, Switch } from "solid-js"
import type { ReadFile } from "#renderer/content/artifact/pictures.ts"
import { FileOpener } from "#renderer/content/markdown/widget/links.ts"
import { PictureReader } from "#renderer/content/markdown/widget/project-picture.tsx"
import { announce } from "#renderer/kit/announcement.ts"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { createState } from "#renderer/kit/state.ts"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"
import { useSessionCommands } from "#renderer/session/actions/commands.ts"
import { createSessionPageActions } from "#renderer/session/actions/session-actions.ts"
import { createFocusInputCommand } from "#renderer/session/composer/focus-command.ts"
import { createSessionPageComposer } from "#renderer/session/composer/page-composer.tsx"
import { ConversationToolsSlot } from "#renderer/session/documents/tools-slot.tsx"
import { FailureLine } from "#renderer/session/page/failure.tsx"
import { SessionLoading, SessionNotice, SessionPanelFrame } from "#renderer/session/page/session-frame.tsx"
import type { SidePanel } from "#renderer/session/panel/side-panel.tsx"
import { useFile } from "#renderer/state/file/file.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { useOpenPath } from "#renderer/state/open-path.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useInterfaceSlots } from "#renderer/state/slots.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { useSDK } from "#renderer/sync/sdk.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"
import { sessionTitle } from "#renderer/sync/session/title.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { MessageTimeline } from "#renderer/timeline/list/timeline.tsx"
import { createTimelineModel } from "#renderer/timeline/model/model.ts"
import type { FileAccess } from "#renderer/timeline/part/props.ts"
import { createSessionTimelineScroll } from "#renderer/timeline/scroll/timeline-scroll-controller.ts"

const MESSAGE_STEPS = [
  { id: "message.previous", keybind: "alt+pageup", offset: -1 },
  { id: "message.next", keybind: "alt+pagedown", offset: 1 }
] as const

/** Created once for the page. Follows the session in the address. */
export function createConversation(sessionID: Accessor<string | undefined>, sidePanel: SidePanel | undefined) {
  const server = useServerSync()
  const revertMessageID = () => server().session.peek(sessionID() ?? "")?.revert?.messageID
  const model = createTimelineModel({ sessionID, revertMessageID })
  const scroll = createSessionTimelineScroll({ model })
  const actions = createSessionPageActions({
    resumeScroll: scroll.resumeScroll,
    setActiveMessage: (id) => scroll.setActiveMessage(id ? { id } : undefined)
  })
  let panel: HTMLElement | undefined
  const composer = createSessionPageComposer({
    element: () => panel,
    actions,
    ready: model.ready,
    centered: () => true,
    scroll: { resume: scroll.resumeScroll, element: scroll.scroller, markGesture: scroll.markScrollGesture }
  })
  useSessionCommands({ actions, ...(sidePanel && { panel: sidePanel.commands }) })
  const { t } = useLanguage()
  const { view } = useSessionLayout()
  const { fileTree } = useLayout()

  function returnToPrompt() {
    // In a narrow window, the side panel covers the conversation.
    const isCovered = panel?.checkVisibility({ visibilityProperty: true }) === false
    if (isCovered) for (const sidePart of [view().reviewPanel, fileTree]) sidePart.close()
    // A question or permission request replaces the editor.
    panel?.querySelector<HTMLElement>('[data-component="dock-prompt"]')?.focus()
    composer.focusPrompt()
  }

  const focusInput = createFocusInputCommand(returnToPrompt)
  useCommand().register("session-navigation", () => [
    focusInput(),
    ...MESSAGE_STEPS.map(({ id, keybind, offset }) => ({
      id,
      keybind,
      title: t(`command.${id}`),
      category: t("command.category.session"),
      onSelect: () => scroll.navigateMessageByOffset(offset)
    }))
  ])

  for (const name of ["pointerdown", "focusin"]) {
    document.addEventListener(name, composer.recordPlace, true)
    onCleanup(() => document.removeEventListener(name, composer.recordPlace, true))
  }
  document.addEventListener("keydown", composer.handleKeyDown)
  document.addEventListener("click", composer.handleClick)
  onCleanup(() => {
    document.removeEventListener("keydown", composer.handleKeyDown)
    document.removeEventListener("click", composer.handleClick)
  })

  const attach = (element: HTMLElement) => void (panel = element)
  const file = useFile()
  const sdk = useSDK()
  const readFile: ReadFile = async (path) => (await sdk().client.file.read({ path: file.normalize(path) })).data
  return { model, scroll, actions, composer, attach, files: useFileAccess(sidePanel?.showFile), readFile }
}

export function ConversationPanel(props: { sessionID: string; conversation: ReturnType<typeof createConversation> }) {
  // oxlint-disable-next-line solid/reactivity -- it outlives this panel
  const { model, scroll, actions, composer, attach, files, readFile } = props.conversation
  const { t } = useLanguage()
  const region = composer.createRegion()
  const tabs = useTabs()
  const sdk = useServerSDK()
  const sync = useSync()
  /** Kept with the tab, so that the user finds the conversation as it was. */
  const cardsOpen = () => {
    const server = ServerConnection.key(sdk().server)
    const tab = { type: "session", server, sessionId: props.sessionID } as const
    return tabs.state(tab, "cards", () => createState<Record<string, boolean>>({}))
  }
  focusEditorOnArrival()
  // Screen readers say nothing of the focus, which is in the message box again.
  onMount(() => {
    const title = sessionTitle(sync().data.info[props.sessionID]?.title)
    if (title) announce(title)
  })

  return (
    <SessionPanelFrame ref={attach}>
      <Switch fallback={<SessionLoading />}>
        <Match when={model.ready()}>
          <FileOpener.Provider value={files.onOpenFile}>
            <PictureReader.Provider value={readFile}>
              <MessageTimeline
                sessionID={props.sessionID}
                model={model}
                scroll={scroll}
                actions={actions}
                centered
                tools={<ConversationToolsSlot />}
                cardsOpen={cardsOpen()}
                {...files}
              />
            </PictureReader.Provider>
          </FileOpener.Provider>
        </Match>
        <Match when={model.failure()}>
          <SessionNotice>
            <FailureLine onRetry={model.retry}>
              {t("session.page.loadFailed", { reason: formatServerError(model.failure(), t) })}
            </FailureLine>
          </SessionNotice>
        </Match>
      </Switch>
      {region}
    </SessionPanelFrame>
  )
}

/**
 * Focuses the editor when the page opens, because an input method needs a focused field. Doesn't move a keyboard user's
 * focus.
 */
function focusEditorOnArrival() {
  const dialog = useDialog()
  let hasArrived = false
  createEffect(
    on(activeEditor, (editor) => {
      if (!editor || hasArrived) return
      hasArrived = true
      if (!dialog.active && !document.activeElement?.matches(":focus-visible")) focusEditor(editor)
    })
  )
}

const ABSOLUTE_PATH = /^([a-z]:)?[\\/]/i

/** The file operations for the cards in the timeline. */
function useFileAccess(showFile: FileAccess["onOpenFile"]): FileAccess {
  const file = useFile()
  const sdk = useSDK()
  const openPath = useOpenPath()

  return {
    onOpenFile: showFile,
    onOpenInApp: openPath && ((path) => openPath(ABSOLUTE_PATH.test(path) ? path : `${sdk().directory}/${path}`)),
    filePresentation: useInterfaceSlots().filePresentation,
    loadFile: file.load,
    getFileContent: (path) => file.get(path)?.content
  }
}
