import { For, Show } from "solid-js"
import type { ResourceProgress } from "#common/cloud/knowledge.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import type { KnowledgeBridge } from "#renderer/knowledge/bridge.ts"
import { createUploadProgress, uploadState } from "#renderer/knowledge/upload/upload-controller.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./upload-view.css"

/** Shows the progress of uploads, and updates itself. */
export function UploadStatus(props: {
  bridge: KnowledgeBridge
  uploads: readonly string[]
  /** File names by id. The service stores one name for a file that came under several, and none after its removal. */
  names: ReadonlyMap<unknown, readonly string[]>
  /** Files that the service rejected. */
  refused?: readonly ResourceProgress[]
}) {
  // oxlint-disable-next-line solid/reactivity -- the bridge never changes
  const { state, canCheck, check } = createUploadProgress(props.bridge, () => props.uploads)
  const { intl, t } = useLanguage()
  const nameOf = ({ id, name }: ResourceProgress) =>
    new Intl.ListFormat(intl()).format(props.names.get(id) ?? []) || name
  const files = () => state.files.map((file) => ({ ...file, name: nameOf(file) }))
  return (
    <>
      <ResourceProgressView progress={[...files(), ...(props.refused ?? [])]} />
      <Show when={state.hasFailed}>
        <small role="status">{t("quorvel.upload.pollFailed")}</small>
      </Show>
      <Show when={canCheck()}>
        <Button variant="ghost" size="compact" icon="reload" disabled={state.isChecking} onClick={check}>
          {t("quorvel.upload.check")}
        </Button>
      </Show>
    </>
  )
}

const STATES = {
  complete: { text: "quorvel.resources.complete", icon: "circle-check" },
  failed: { text: "quorvel.resources.failed", icon: "circle-x" },
  unknown: { text: "quorvel.resources.progressUnknown", icon: "help" },
  processing: { text: "quorvel.resources.processing", icon: "queued" }
} as const satisfies Record<string, { text: string; icon: IconName }>

function ResourceProgressView(props: { progress: readonly ResourceProgress[] }) {
  const { t } = useLanguage()
  const mean = () => props.progress.reduce((sum, { progress }) => sum + progress, 0) / props.progress.length
  return (
    <Show when={props.progress.length > 0}>
      <div data-component="resource-progress">
        <progress aria-label={t("quorvel.upload.stageProgress")} max={100} value={mean()} />
        <ul>
          <For each={props.progress}>
            {(file) => (
              <li data-state={uploadState(file)}>
                <Icon name={STATES[uploadState(file)].icon} size="small" />
                <span title={file.name}>{file.name}</span>
                <small>{file.message || t(STATES[uploadState(file)].text)}</small>
              </li>
            )}
          </For>
        </ul>
      </div>
    </Show>
  )
}
