import { createEffect, onCleanup, type ParentProps, Show } from "solid-js"
import { createDelayedPending, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { ConversationToolsSlot } from "#renderer/session/documents/tools-slot.tsx"
import "./session-frame.css"

/** The frame of every conversation page: a column that fills the available space and lets its content shrink. */
export const SessionPanelFrame = (props: ParentProps<{ ref?: (element: HTMLElement) => void }>) => (
  <div ref={props.ref} data-component="session-panel">
    {props.children}
  </div>
)

let visibleLoaders = 0

/** Shown while messages load. The text appears after a delay, or at once if another loader was visible just before. */
export function SessionLoading() {
  const { t } = useLanguage()
  const replacesLoader = visibleLoaders > 0
  const isSlow = createDelayedPending(() => true)
  const isVisible = () => replacesLoader || isSlow()
  createEffect(() => {
    if (!isVisible()) return
    visibleLoaders++
    onCleanup(() => visibleLoaders--)
  })
  return (
    <SessionNotice>
      <Show when={isVisible()}>
        <LoadingStatus>{t("session.page.loading")}</LoadingStatus>
      </Show>
    </SessionNotice>
  )
}

/**
 * A message in place of the conversation. Includes the slot for the workbench's navigation, which is otherwise in the
 * header.
 */
export const SessionNotice = (props: ParentProps) => (
  <div data-component="session-notice">
    <ConversationToolsSlot />
    {props.children}
  </div>
)
