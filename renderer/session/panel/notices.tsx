// The messages that the side panel shows instead of its content.

import { ErrorBoundary, type ParentProps, Show } from "solid-js"
import { SessionFilePanelEmpty } from "#renderer/content/review/panel/shell.tsx"
import { DelayedLoadingStatus } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { FailureLine } from "#renderer/session/page/failure.tsx"

/**
 * The common frame of the short messages. `Loading` and `Failure` are built on it, so its slot
 * name styles all three.
 */
export const Note = (props: ParentProps) => <div data-slot="side-panel-note">{props.children}</div>

export function Loading() {
  const { t } = useLanguage()
  return (
    <Note>
      <DelayedLoadingStatus>{t("common.loading")}</DelayedLoadingStatus>
    </Note>
  )
}

/**
 * The children are the message. The caller decides what a retry means: loading a file again, or
 * resetting an error boundary.
 */
export const Failure = (props: ParentProps<{ onRetry: () => void }>) => (
  <Note>
    <FailureLine onRetry={props.onRetry}>{props.children}</FailureLine>
  </Note>
)

/**
 * The heading appears only with a title. Children go below the hint, such as the button that
 * `TabContent` adds.
 */
export function ChooseFileNotice(props: ParentProps<{ title?: string }>) {
  const { t } = useLanguage()
  return (
    <SessionFilePanelEmpty>
      <div data-slot="side-panel-invitation">
        <Icon name="file-tree" size="large" />
        <Show when={props.title}>{(title) => <h3>{title()}</h3>}</Show>
        <p>{t("session.files.selectToOpen")}</p>
        {props.children}
      </div>
    </SessionFilePanelEmpty>
  )
}

/** Catches errors of one view, so that the conversation and the other tabs keep working. */
export function PaneBoundary(props: ParentProps) {
  const { t } = useLanguage()
  // The boundary stops the error here, so it is logged before the message replaces the view.
  // `reset` clears the error and renders the children anew; if they throw again, the message
  // returns.
  function renderFailure(error: unknown, reset: () => void) {
    console.error("A view of the side panel failed", error)
    return <Failure onRetry={reset}>{t("session.panel.failed")}</Failure>
  }
  // Catches what is thrown while the children render or update, but not errors in event handlers
  // or after an `await`.
  return <ErrorBoundary fallback={renderFailure}>{props.children}</ErrorBoundary>
}
