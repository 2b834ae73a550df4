import { ErrorBoundary, type ParentProps, Show } from "solid-js"
import { LibraryEmpty } from "#renderer/documents/library.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useBodies } from "#renderer/workbench/bodies.ts"

/** Catches errors of one panel, so that the conversation and the other tabs continue to work. */
export const PanelBoundary = (props: ParentProps) => (
  <ErrorBoundary
    fallback={(error, reset) => {
      console.error("A panel of the workbench failed", error)
      return (
        <div data-component="panel-notice">
          <PanelFailure onRefresh={reset} />
        </div>
      )
    }}
  >
    {props.children}
  </ErrorBoundary>
)

export function PanelFailure(props: { onRefresh?: () => void }) {
  const { t } = useLanguage()
  return (
    <div data-slot="panel-failure" role="alert">
      <Icon name="circle-alert" size="large" />
      {t("quorvel.workspace.failed")}
      <Show when={props.onRefresh}>
        <Button size="small" onClick={() => props.onRefresh?.()}>
          {t("quorvel.workspace.refresh")}
        </Button>
      </Show>
    </div>
  )
}

/** Shows web products only with a cloud, and otherwise a message that they need one. */
export function CloudOnly(props: ParentProps) {
  const { hasCloud } = useBodies()
  const { t } = useLanguage()
  return (
    <Show when={hasCloud()} fallback={<LibraryEmpty icon="cloud">{t("quorvel.cloud.panel")}</LibraryEmpty>}>
      {props.children}
    </Show>
  )
}

/** Takes the place of a panel in a plain browser, where its part of the bridge is missing. */
export function DesktopNeeded() {
  const { t } = useLanguage()
  return <LibraryEmpty icon="window-cursor">{t("quorvel.desktop.panel")}</LibraryEmpty>
}
