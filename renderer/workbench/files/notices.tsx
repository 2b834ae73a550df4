import { type ParentProps, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { Card, CardTitle } from "#renderer/kit/display/card.tsx"
import { DelayedLoadingStatus } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { FilesController } from "#renderer/workbench/files/files-controller.ts"

/** Shows the result of the last save, or that a file could not be shown in the file manager. */
export function Notices(props: { panel: FilesController }) {
  const { t } = useLanguage()
  return (
    <Show when={props.panel.state.notice} keyed>
      {(notice) => (
        <Show when={notice === "saved"} fallback={<Failure>{t(`quorvel.files.${notice}`)}</Failure>}>
          <Card variant="success" role="status">
            <CardTitle>
              <Icon name="circle-check" />
              {t("quorvel.files.saved")}
            </CardTitle>
          </Card>
        </Show>
      )}
    </Show>
  )
}

export function Failure(props: ParentProps<{ onRetry?: () => void }>) {
  const { t } = useLanguage()
  return (
    <Card variant="error" role="alert">
      <CardTitle>
        <Icon name="circle-alert" />
        {props.children}
        <Show when={props.onRetry}>
          <Button size="compact" onClick={() => props.onRetry?.()}>
            {t("common.retry")}
          </Button>
        </Show>
      </CardTitle>
    </Card>
  )
}

export const Empty = (props: ParentProps<{ icon: IconName }>) => (
  <p data-slot="files-empty">
    <Icon name={props.icon} size="large" />
    {props.children}
  </p>
)

export function Loading() {
  const { t } = useLanguage()
  return (
    <div data-slot="files-empty">
      <DelayedLoadingStatus>{t("quorvel.workspace.loading")}</DelayedLoadingStatus>
    </div>
  )
}
