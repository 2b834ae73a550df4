import { For, Show } from "solid-js"
import { FILE_LIMIT } from "#common/cloud/knowledge.ts"
import { LibraryEmpty } from "#renderer/documents/library.tsx"
import { Checkbox } from "#renderer/kit/control/checkbox.tsx"
import type { KnowledgeBridge } from "#renderer/knowledge/bridge.ts"
import { RemoveButton } from "#renderer/knowledge/paper/remove.tsx"
import type { KnowledgeScope } from "#renderer/knowledge/scope/scope.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** The uploaded files, of which the agent may read the chosen ones. */
export function KnowledgeFiles(props: {
  bridge: KnowledgeBridge
  scope: KnowledgeScope
  /** Only local services remove them. */
  isLocal: boolean
}) {
  const { t } = useLanguage()
  const files = () => props.scope.state.library?.files ?? []
  const chosen = () => props.scope.state.selection.documents
  return (
    <Show
      when={files().length > 0}
      fallback={<LibraryEmpty icon="files">{t("quorvel.knowledge.emptyFiles")}</LibraryEmpty>}
    >
      <p data-slot="description">{t("quorvel.knowledge.filesNote", { count: FILE_LIMIT })}</p>
      <ul data-slot="files">
        <For each={files()}>
          {({ id, name }) => (
            <li title={name}>
              <Checkbox
                checked={chosen().includes(id)}
                disabled={!chosen().includes(id) && chosen().length >= FILE_LIMIT}
                onChange={(isOn) => void props.scope.toggle("documents", id, isOn)}
              >
                {name || t("quorvel.knowledge.untitled")}
              </Checkbox>
              <Show when={props.isLocal}>
                <RemoveButton bridge={props.bridge} document={{ id, name }} onRemoved={() => void props.scope.load()} />
              </Show>
            </li>
          )}
        </For>
      </ul>
    </Show>
  )
}
