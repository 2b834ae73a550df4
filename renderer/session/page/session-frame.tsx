import { createEffect, onCleanup, type ParentProps, Show } from "solid-js"
import { createDelayedPending, LoadingStatusV2 } from "#renderer/kit/display/loader.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { ConversationToolsSlot } from "#renderer/session/documents/tools-slot.tsx"
import "./session-frame.css"

/** The sheet on which a conversation lies: a column that fills its place and lets its content shrink. */
export const SessionPanelFrame = (props: ParentProps<{ ref?: (element: HTMLElement) => void }>) => (
  <div ref={props.ref} data-component="session-panel">
    {props.children}
  </div>
)

let visibleLoaders = 0

/** Keeps the place of the messages, and says so only when they take long. One that takes over from another shows at once. */
export function SessionLoading() {
  const [{ t }, takesOver, hasLasted] = [useLanguage(), visibleLoaders > 0, createDelayedPending(() => true)]
  const isVisible = () => takesOver || hasLasted()
  createEffect(() => {
    if (!isVisible()) return
    visibleLoaders++
    onCleanup(() => visibleLoaders--)
  })
  return (
    <SessionNotice>
      <Show when={isVisible()}>
        <LoadingStatusV2>{t("session.page.loading")}</LoadingStatusV2>
      </Show>
    </SessionNotice>
  )
}

/** Without the conversation's head, the workbench's navigation stands in the corner of the sheet. */
export const SessionNotice = (props: ParentProps) => (
  <div data-component="session-notice">
    <ConversationToolsSlot />
    {props.children}
  </div>
)
