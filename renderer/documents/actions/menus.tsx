// The menus for creating and importing documents.

import { For, Show } from "solid-js"
import { DOCUMENT_IMPORT_KINDS, documentImportFormats } from "#common/cloud/import.ts"
import type { DocumentsActions } from "#renderer/documents/actions/document-actions-controller.ts"
import type { DocumentsBridge } from "#renderer/documents/bridge.ts"
import { TypeIcon } from "#renderer/documents/library.tsx"
import { type DocumentType, documentTypes } from "#renderer/documents/types.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./document-actions.css"

/**
 * Both menus read the bridge only to learn whether `word` exists. The commands themselves go
 * through `actions`, whose `state.busy` disables both triggers, so neither menu can be opened
 * while an operation is running.
 */
interface MenuProps {
  actions: DocumentsActions
  bridge: DocumentsBridge
}

/**
 * Each item only opens the dialog for one operation, named by its key in `ACTIONS`; nothing is
 * created until that form is sent. Without `bridge.word` the two writing items give way to a note
 * at the end, and the LaTeX item remains in both cases.
 */
export function NewMenu(props: MenuProps) {
  const { t } = useLanguage()
  return (
    <Menu placement="bottom-end">
      <Menu.Trigger as={Button} size="small" variant="contrast" icon="plus" disabled={props.actions.state.busy}>
        {t("quorvel.documents.new")}
      </Menu.Trigger>
      <Menu.Portal>
        <Menu.Content>
          <Show when={props.bridge.word}>
            <Menu.Item deferSelect onSelect={() => props.actions.dialog("createProject")}>
              <Icon name="folder" />
              {t("quorvel.documents.newWordProject")}
            </Menu.Item>
            <Menu.Item deferSelect onSelect={() => props.actions.dialog("createDocument")}>
              <TypeIcon type="word" />
              {t("quorvel.documents.newWord")}
            </Menu.Item>
          </Show>
          <Menu.Item deferSelect onSelect={() => props.actions.dialog("createLatex")}>
            <TypeIcon type="latex" />
            {t("quorvel.documents.newLatex")}
          </Menu.Item>
          <Show when={!props.bridge.word}>
            <Menu.Note>{t("quorvel.documents.newNeedsCloud")}</Menu.Note>
          </Show>
        </Menu.Content>
      </Menu.Portal>
    </Menu>
  )
}

/**
 * The first two items start an import at once through `importFiles`, whose promise is dropped with
 * `void`, so the outcome has to reach the user through the state of `actions`. Joining is
 * different: it needs an invitation code, so it opens the dialog, and only if `bridge.word`
 * exists. The format list follows the same condition, so it names only kinds that can be imported
 * here.
 */
export function ImportMenu(props: MenuProps) {
  const { t } = useLanguage()
  return (
    <Menu placement="bottom-end">
      <Menu.Trigger as={Button} size="small" variant="outline" icon="upload" disabled={props.actions.state.busy}>
        {t("quorvel.documents.import")}
        <Icon name="chevron-down" size="small" />
      </Menu.Trigger>
      <Menu.Portal>
        <Menu.Content>
          <Menu.Item deferSelect onSelect={() => void props.actions.importFiles("files")}>
            {t("quorvel.documents.importFiles")}
          </Menu.Item>
          <Menu.Item deferSelect onSelect={() => void props.actions.importFiles("latex-folder")}>
            {t("quorvel.documents.importFolder")}
          </Menu.Item>

          <Show when={props.bridge.word}>
            <Menu.Item deferSelect onSelect={() => props.actions.dialog("join")}>
              {t("quorvel.documents.join")}
            </Menu.Item>
          </Show>

          <Menu.Separator />
          <Formats types={props.bridge.word ? DOCUMENT_IMPORT_KINDS : ["latex"]} />
          <Show when={!props.bridge.word}>
            <Menu.Note>{t("quorvel.documents.importNeedsCloud")}</Menu.Note>
          </Show>
        </Menu.Content>
      </Menu.Portal>
    </Menu>
  )
}

/**
 * Puts two sibling spans per type straight into the grid element, a label and its extensions, with
 * no wrapper around the pair. The extensions are stored without a dot: a type with `a` and `b`
 * reads `.a / .b`. Word has a text of its own, while the other types use their label from
 * `documentTypes`.
 */
function Formats(props: { types: readonly DocumentType[] }) {
  const { t } = useLanguage()
  return (
    <Menu.Group>
      <Menu.GroupLabel>{t("quorvel.documents.importFormats")}</Menu.GroupLabel>
      <div data-component="import-formats">
        <For each={props.types}>
          {(type) => (
            <>
              <span>{type === "word" ? t("quorvel.documents.importWordText") : documentTypes[type].label}</span>
              <span>{documentImportFormats[type].map((extension) => `.${extension}`).join(" / ")}</span>
            </>
          )}
        </For>
      </div>
    </Menu.Group>
  )
}
