// The menus for creating and importing documents.

import { For, Show } from "solid-js"
import { DOCUMENT_IMPORT_KINDS, documentImportFormats } from "#common/cloud/import.ts"
import type { DocumentsActions } from "#renderer/documents/actions/document-actions-controller.ts"
import type { DocumentsBridge } from "#renderer/documents/bridge.ts"
import { TypeIcon } from "#renderer/documents/library.tsx"
import { type DocumentType, documentTypes } from "#renderer/documents/types.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { MenuV2 } from "#renderer/kit/menu/menu.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./document-actions.css"

interface MenuProps {
  actions: DocumentsActions
  bridge: DocumentsBridge
}

export function NewMenu(props: MenuProps) {
  const { t } = useLanguage()
  return (
    <MenuV2 placement="bottom-end">
      <MenuV2.Trigger as={Button} size="small" variant="contrast" icon="plus" disabled={props.actions.state.busy}>
        {t("quorvel.documents.new")}
      </MenuV2.Trigger>
      <MenuV2.Portal>
        <MenuV2.Content>
          <Show when={props.bridge.word}>
            <MenuV2.Item deferSelect onSelect={() => props.actions.dialog("createProject")}>
              <Icon name="folder" />
              {t("quorvel.documents.newWordProject")}
            </MenuV2.Item>
            <MenuV2.Item deferSelect onSelect={() => props.actions.dialog("createDocument")}>
              <TypeIcon type="word" />
              {t("quorvel.documents.newWord")}
            </MenuV2.Item>
          </Show>
          <MenuV2.Item deferSelect onSelect={() => props.actions.dialog("createLatex")}>
            <TypeIcon type="latex" />
            {t("quorvel.documents.newLatex")}
          </MenuV2.Item>
          <Show when={!props.bridge.word}>
            <MenuV2.Note>{t("quorvel.documents.newNeedsCloud")}</MenuV2.Note>
          </Show>
        </MenuV2.Content>
      </MenuV2.Portal>
    </MenuV2>
  )
}

export function ImportMenu(props: MenuProps) {
  const { t } = useLanguage()
  return (
    <MenuV2 placement="bottom-end">
      <MenuV2.Trigger as={Button} size="small" variant="outline" icon="upload" disabled={props.actions.state.busy}>
        {t("quorvel.documents.import")}
        <Icon name="chevron-down" size="small" />
      </MenuV2.Trigger>
      <MenuV2.Portal>
        <MenuV2.Content>
          <MenuV2.Item deferSelect onSelect={() => void props.actions.importFiles("files")}>
            {t("quorvel.documents.importFiles")}
          </MenuV2.Item>
          <MenuV2.Item deferSelect onSelect={() => void props.actions.importFiles("latex-folder")}>
            {t("quorvel.documents.importFolder")}
          </MenuV2.Item>

          <Show when={props.bridge.word}>
            <MenuV2.Item deferSelect onSelect={() => props.actions.dialog("join")}>
              {t("quorvel.documents.join")}
            </MenuV2.Item>
          </Show>

          <MenuV2.Separator />
          <Formats types={props.bridge.word ? DOCUMENT_IMPORT_KINDS : ["latex"]} />
          <Show when={!props.bridge.word}>
            <MenuV2.Note>{t("quorvel.documents.importNeedsCloud")}</MenuV2.Note>
          </Show>
        </MenuV2.Content>
      </MenuV2.Portal>
    </MenuV2>
  )
}

function Formats(props: { types: readonly DocumentType[] }) {
  const { t } = useLanguage()
  return (
    <MenuV2.Group>
      <MenuV2.GroupLabel>{t("quorvel.documents.importFormats")}</MenuV2.GroupLabel>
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
    </MenuV2.Group>
  )
}
