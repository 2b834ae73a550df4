// The kinds of rows in the sidebar.

import { createMemo, Match, type ParentProps, Show, Switch } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { Loader } from "#renderer/kit/display/loader.tsx"
import { NumberedName } from "#renderer/kit/display/text/numbered.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { flag } from "#renderer/kit/part.ts"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { NO_PROJECT, projectOf, type SidebarProject } from "#renderer/layout/sessions/list/projects.ts"
import type { SidebarGroup, SidebarRow } from "#renderer/layout/sessions/list/sessions-rows.ts"
import type { SessionSidebarController } from "#renderer/layout/sessions/sessions-controller.ts"
import type { MenuKind, MenuRequest } from "#renderer/layout/sessions/view/session-menu.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { tabHref, tabKey } from "#renderer/state/tabs/window-tab.ts"
import { sessionTitle } from "#renderer/sync/session/title.ts"

interface RowProps<Kind = SidebarRow["kind"]> {
  row: SidebarRow & { kind: Kind }
  controller: SessionSidebarController
  hasMenu: boolean
  onMenu: (request: MenuRequest) => void
}

export function Row(props: RowProps) {
  const { t } = useLanguage()
  return (
    <Switch>
      <Match when={props.row.kind === "session" && props.row}>
        {(row) => <SidebarSessionLink {...props} row={row()} />}
      </Match>
      <Match when={props.row.kind === "draft" && props.row}>
        {(row) => <SidebarDraftLink {...props} row={row()} />}
      </Match>
      <Match when={props.row.kind === "project" && props.row}>
        {(row) => <ProjectHeader {...props} row={row()} />}
      </Match>
      <Match when={props.row.kind === "more" && props.row}>
        {(row) => (
          <button
            type="button"
            data-slot="note"
            onClick={() => props.controller.projectState.showMore(row().project.directory)}
          >
            {t("quorvel.sessions.projectMore")}
          </button>
        )}
      </Match>
      <Match when={props.row.kind === "empty"}>
        <p data-slot="note">{t("quorvel.sessions.projectEmpty")}</p>
      </Match>
      <Match when={props.row.kind === "heading"}>
        <Heading group={props.row.group} controller={props.controller} />
      </Match>
    </Switch>
  )
}

export function groupLabel(group: SidebarGroup, t: Translator["t"]) {
  if (group.kind === "section") return group.name
  if (group.kind === "project") return projectLabel(group.project, t)
  return t(group.kind === "projects" ? "quorvel.sessions.projects" : `quorvel.sessionMenu.${group.kind}`)
}

const projectLabel = ({ directory, label }: SidebarProject, t: Translator["t"]) =>
  directory === NO_PROJECT ? t("quorvel.sessions.noProject") : label

function SidebarSessionLink(props: RowProps<"session">) {
  const { t } = useLanguage()
  const title = () => sessionTitle(props.row.session.title) ?? t("quorvel.sessions.new")

  function openOnClick(event: MouseEvent) {
    const { controller, row } = props
    if (event.button > 1) return
    // The desktop blocks new windows for the app's own addresses, so the link itself would open nothing.
    event.preventDefault()
    const isPlainClick = event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey
    if (isPlainClick) return void focusMessageBox(event, controller.open(row.session))
    controller.activity.markViewed(row.key)
    void controller.menu.openWindow(row.session)
  }

  return (
    <RowWithMenu {...props}>
      <a
        data-slot="item"
        href={props.controller.href(props.row.session)}
        title={title()}
        aria-current={props.controller.currentKey() === props.row.key ? "page" : undefined}
        draggable={false}
        onClick={openOnClick}
        onAuxClick={openOnClick}
      >
        <span data-slot="title">
          <NumberedName name={title()} />
        </span>
        <Switch>
          <Match when={props.controller.activity.isWorking(props.row.key)}>
            <Status kind="generating">
              <Loader width={14} height={14} />
            </Status>
          </Match>
          <Match when={props.controller.activity.isUnread(props.row.key)}>
            <Status kind="unread" />
          </Match>
        </Switch>
      </a>
    </RowWithMenu>
  )
}

/** A page that is open already doesn't take the focus itself. With the keyboard, the user stays in the list. */
async function focusMessageBox({ detail }: MouseEvent, opening: Promise<unknown>) {
  await opening
  if (detail === 0) return
  // In a narrow window, the list is a dialog, which hides the page until the frame after it has closed.
  await new Promise((resolve) => setTimeout(() => requestAnimationFrame(resolve)))
  if (!document.activeElement?.matches("input, textarea, [contenteditable]")) focusEditor(activeEditor())
}

function Status(props: ParentProps<{ kind: "generating" | "unread" }>) {
  const { t } = useLanguage()
  const label = () => t(`quorvel.sessions.${props.kind}`)
  return (
    <span data-slot="status" data-status={props.kind} role="img" aria-label={label()} title={label()}>
      {props.children}
    </span>
  )
}

function SidebarDraftLink(props: RowProps<"draft">) {
  const tabs = useTabs()
  const { t } = useLanguage()
  const writtenTitle = () => tabs.info[tabKey(props.row.draft)]?.title
  const isWritten = createMemo(() => Boolean(writtenTitle()))
  const title = () => writtenTitle() || t("quorvel.sessions.draft")
  function openOnClick(event: MouseEvent) {
    event.preventDefault()
    if (event.button === 0) void focusMessageBox(event, props.controller.openDraft(props.row.draft))
  }
  return (
    <RowWithMenu {...props}>
      <a
        data-slot="item"
        href={tabHref(props.row.draft)}
        title={title()}
        aria-current={props.controller.currentKey() === props.row.key ? "page" : undefined}
        draggable={false}
        onClick={openOnClick}
        onAuxClick={openOnClick}
      >
        <span data-slot="title">{title()}</span>
        <Show when={isWritten()}>
          <span data-slot="status" data-status="draft">
            {t("quorvel.sessions.unsent")}
          </span>
        </Show>
      </a>
    </RowWithMenu>
  )
}

function RowWithMenu(props: ParentProps<RowProps<"session" | "draft">>) {
  const { t } = useLanguage()
  return (
    <div
      data-slot="row"
      data-session-row={props.row.key}
      data-nested={flag(props.row.group.kind === "project")}
      data-context-menu-open={flag(props.hasMenu)}
      onContextMenu={(event) => openAtPointer(event, props)}
    >
      {props.children}
      <MenuButton {...props} slot="action" label={t("quorvel.sessionMenu.actions")} />
    </div>
  )
}

function openAtPointer(event: MouseEvent & { currentTarget: HTMLElement }, { row, onMenu }: RowProps<MenuKind>) {
  event.preventDefault()
  const opener = event.currentTarget.querySelector<HTMLElement>('[data-slot="item"]')
  onMenu({ row, anchor: { x: event.clientX, y: event.clientY }, opener, placement: "right-start" })
}

const MenuButton = (props: RowProps<MenuKind> & { slot: string; label: string }) => (
  <IconButton
    data-slot={props.slot}
    variant="ghost-muted"
    size="small"
    icon="outline-dots"
    aria-label={props.label}
    title={props.label}
    aria-haspopup="menu"
    aria-expanded={props.hasMenu}
    disabled={props.controller.menuDisabled()}
    onClick={({ currentTarget: opener }) =>
      props.onMenu({ row: props.row, anchor: opener.getBoundingClientRect(), opener, placement: "bottom-end" })
    }
  />
)

function ProjectHeader(props: RowProps<"project">) {
  const { t } = useLanguage()
  const directory = () => props.row.project.directory
  const expanded = () => props.controller.projectState.expanded(directory())
  const startLabel = () =>
    directory() === NO_PROJECT
      ? t("quorvel.sessions.noProjectNew")
      : t("quorvel.sessions.projectNew", { name: props.row.project.label })

  function isActive() {
    const shown = props.controller.shownDirectory()
    return shown !== undefined && projectOf(shown) === directory() && !props.controller.sidebar.documentsActive()
  }

  return (
    <div
      data-slot="row"
      data-active={flag(isActive())}
      data-context-menu-open={flag(props.hasMenu)}
      onContextMenu={(event) => directory() === NO_PROJECT || openAtPointer(event, props)}
    >
      <button
        type="button"
        data-slot="item"
        title={directory()}
        aria-expanded={expanded()}
        disabled={!props.controller.projectState.ready()}
        onClick={() => props.controller.projectState.toggle(directory())}
      >
        <Icon name={directory() === NO_PROJECT ? "comment" : "folder"} />
        <span data-slot="title">
          {directory() === NO_PROJECT ? t("quorvel.sessions.noProject") : props.row.project.name}
        </span>
        <Show when={props.row.project.place}>{(place) => <span data-slot="place">{place()}</span>}</Show>
        <Chevron expanded={expanded()} />
      </button>
      <Show when={directory() !== NO_PROJECT}>
        <MenuButton {...props} slot="project-menu" label={t("quorvel.projectMenu.actions")} />
      </Show>
      <IconButton
        data-slot="action"
        variant="ghost-muted"
        size="small"
        icon="plus"
        aria-label={startLabel()}
        title={startLabel()}
        aria-busy={props.controller.preparing()}
        disabled={props.controller.preparing()}
        onClick={(event) => event.detail < 2 && props.controller.start(directory())}
      />
    </div>
  )
}

function Heading(props: { group: SidebarGroup; controller: SessionSidebarController }) {
  const { t } = useLanguage()
  const Label = () => <span data-slot="title">{groupLabel(props.group, t)}</span>
  return (
    <div data-slot="heading">
      <h2>
        <Show when={props.group.kind === "archived"} fallback={<Label />}>
          <button
            type="button"
            aria-expanded={props.controller.showsArchive()}
            onClick={() => props.controller.toggleArchive()}
          >
            <Label />
            <Chevron expanded={props.controller.showsArchive()} />
          </button>
        </Show>
      </h2>
      <Show when={props.group.kind === "projects"}>
        <Tooltip value={t("command.project.open")}>
          <IconButton
            variant="ghost-muted"
            size="small"
            icon="folder-add-left"
            aria-label={t("command.project.open")}
            onClick={() => props.controller.selectFolder()}
          />
        </Tooltip>
      </Show>
    </div>
  )
}

const Chevron = (props: { expanded: boolean }) => (
  <Icon data-slot="chevron" name={props.expanded ? "chevron-down" : "chevron-right"} size="small" />
)
