// The row of a project, and below it the documents of an expanded writing project.

import { For, type JSX, type ParentProps, Show } from "solid-js"
import type { WritingDocument } from "#common/bridge/writing.ts"
import type { DocumentsActions } from "#renderer/documents/actions/document-actions-controller.ts"
import type { DocumentsController } from "#renderer/documents/documents-controller.ts"
import { LibraryMenu, TypeIcon, TypeTile } from "#renderer/documents/library.tsx"
import type { DocumentProjectRow } from "#renderer/documents/list/documents-rows.ts"
import { isShared, mayEdit } from "#renderer/documents/list/writing.ts"
import { documentGroup, formatTime } from "#renderer/documents/time.ts"
import { type DocumentType, typeLabel, typeOf } from "#renderer/documents/types.ts"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

interface RowProps {
  controller: DocumentsController
  actions: DocumentsActions
  project: DocumentProjectRow
}

export function DocumentsProject(props: RowProps & { expanded: boolean; onToggle: () => void }) {
  const { t, plural } = useLanguage()
  const isLatex = () => props.project.kind === "latex"
  const target = () => ({ kind: props.project.kind, id: props.project.id, title: props.project.title })
  const isOwn = () => (isLatex() ? props.project.role === "owner" : !isShared(props.project.role))
  const count = () => props.project.count
  return (
    <li>
      <Row
        title={props.project.title}
        icon={
          <TypeTile
            type={props.project.kind}
            folder={isLatex() ? undefined : props.expanded ? "folder-open" : "folder"}
          />
        }
        count={count() === undefined ? "" : plural("quorvel.documents.count", count() ?? 0)}
        updated={props.project.updated}
        types={isLatex() ? ["latex"] : props.project.documents.map(typeOf)}
        expanded={isLatex() ? undefined : props.expanded}
        onClick={() => (isLatex() ? props.controller.props.onOpen(target()) : props.onToggle())}
      >
        <Show when={props.project.id && isOwn()}>
          <RowMenu
            label={t("quorvel.latex.projectOptions")}
            name={props.project.title}
            disabled={
              props.actions.state.busy || (isLatex() && props.controller.props.deletion.locked(props.project.id))
            }
            onRename={() => props.actions.dialog(isLatex() ? "renameLatex" : "renameProject", target())}
            onDelete={() => props.actions.dialog(isLatex() ? "deleteLatex" : "deleteProject", target())}
          />
        </Show>
      </Row>
      <Show when={!isLatex() && props.expanded}>
        <Documents controller={props.controller} actions={props.actions} project={props.project} />
      </Show>
    </li>
  )
}

function Documents(props: RowProps) {
  const { t } = useLanguage()
  const isWritable = () => !props.project.role || mayEdit(props.project.role)
  const target = ({ id, title, doc_type: docType }: WritingDocument) => ({ kind: "word", id, title, docType }) as const
  return (
    <ul data-slot="documents">
      <For each={props.project.documents}>
        {(document) => (
          <li>
            <Row
              title={document.title}
              icon={<TypeIcon type={typeOf(document)} />}
              updated={document.updated_at}
              types={[typeOf(document)]}
              onClick={() => props.controller.props.onOpen(target(document))}
            >
              <Show when={isWritable()}>
                <RowMenu
                  label={t("quorvel.documents.documentOptions")}
                  name={document.title}
                  disabled={props.actions.state.busy}
                  onRename={() => props.actions.dialog("renameDocument", target(document))}
                  onDelete={() => props.actions.dialog("deleteDocument", target(document))}
                />
              </Show>
            </Row>
          </li>
        )}
      </For>
      <Show when={isWritable()}>
        <li data-slot="row">
          <button
            type="button"
            data-slot="add"
            disabled={props.actions.state.busy}
            onClick={() => props.actions.dialog("createDocument", { id: props.project.id, title: "" })}
          >
            <Icon name="plus" />
            {t("quorvel.documents.newWord")}
          </button>
        </li>
      </Show>
    </ul>
  )
}

function Row(
  props: ParentProps<{
    title: string
    icon: JSX.Element
    count?: string
    updated: string | null | undefined
    types: DocumentType[]
    /** Undefined for rows that can't be expanded. */
    expanded?: boolean | undefined
    onClick: () => void
  }>
) {
  const { t, intl } = useLanguage()
  const title = () => props.title || t("quorvel.documents.untitled")
  function updated() {
    const group = documentGroup(props.updated)
    if (group === "today" || group === "yesterday")
      return `${t(`quorvel.documents.${group}`)} ${formatTime(props.updated, intl(), "clock")}`
    return formatTime(props.updated, intl(), "day") ?? t("quorvel.documents.unknownTime")
  }
  return (
    <div data-slot="row">
      <button type="button" data-slot="open" aria-expanded={props.expanded} onClick={() => props.onClick()}>
        {props.icon}
        <span data-slot="name">
          <span title={title()}>{title()}</span>
          <Show when={props.expanded !== undefined}>
            <Icon name={props.expanded ? "chevron-down" : "chevron-right"} size="small" />
          </Show>
        </span>
        <small data-slot="count">{props.count}</small>
        <small data-slot="updated">{updated()}</small>
        <small data-slot="types">{typeLabel(props.types)}</small>
      </button>
      {props.children}
    </div>
  )
}

function RowMenu(props: {
  label: string
  name: string
  disabled: boolean
  onRename: () => void
  onDelete: () => void
}) {
  const { t } = useLanguage()
  return (
    <LibraryMenu label={props.label} name={props.name} disabled={props.disabled}>
      <Menu.Item deferSelect onSelect={props.onRename}>
        {t("quorvel.documents.rename")}
      </Menu.Item>
      <Menu.Separator />
      <Menu.Item deferSelect variant="danger" onSelect={props.onDelete}>
        {t("quorvel.documents.delete")}
      </Menu.Item>
    </LibraryMenu>
  )
}
