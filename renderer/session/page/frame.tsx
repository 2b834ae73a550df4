import { type ParentProps, Show } from "solid-js"
import { createDelayedPending, LoadingStatusV2 } from "#renderer/kit/display/loader.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./frame.css"

/** The sheet on which a conversation lies: a column that fills its place and lets its content shrink. */
export const SessionPanelFrame = (props: ParentProps) => <div data-component="session-panel">{props.children}</div>

/** Keeps the place of the messages, and says so only when they take long. */
export function SessionLoading() {
  const [isSlow, { t }] = [createDelayedPending(() => true), useLanguage()]
  return (
    <SessionNotice>
      <Show when={isSlow()}>
        <LoadingStatusV2>{t("session.page.loading")}</LoadingStatusV2>
      </Show>
    </SessionNotice>
  )
}

export const SessionNotice = (props: ParentProps) => <div data-component="session-notice">{props.children}</div>
