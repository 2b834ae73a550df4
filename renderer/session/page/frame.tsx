import type { ParentProps } from "solid-js"
import { DelayedLoadingStatus } from "#renderer/kit/display/loader.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./frame.css"

/** The sheet on which a conversation lies: a column that fills its place and lets its content shrink. */
export const SessionPanelFrame = (props: ParentProps<{ ref?: (element: HTMLElement) => void }>) => (
  <div ref={props.ref} data-component="session-panel">
    {props.children}
  </div>
)

/** Keeps the place of the messages, and says so only when they take long. */
export function SessionLoading() {
  const { t } = useLanguage()
  return (
    <SessionNotice>
      <DelayedLoadingStatus>{t("session.page.loading")}</DelayedLoadingStatus>
    </SessionNotice>
  )
}

export const SessionNotice = (props: ParentProps) => <div data-component="session-notice">{props.children}</div>
