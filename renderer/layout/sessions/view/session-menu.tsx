// The menu of a row. All rows share one, as a menu for each would cost more than the rows themselves.

import { For, type ParentProps, untrack } from "solid-js"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import type { SidebarRow } from "#renderer/layout/sessions/list/sessions-rows.ts"
import { DEFAULT_SECTION } from "#renderer/layout/sessions/organization.ts"
import type { SessionSidebarController } from "#renderer/layout/sessions/sessions-controller.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"
import type { ListedSession } from "#renderer/sync/mirror/home.ts"

export type MenuKind = "session" | "draft" | "project"

export interface MenuRequest {
  row: SidebarRow & { kind: MenuKind }
  anchor: { x: number; y: number; width?: number; height?: number }
  placement: "right-start" | "bottom-end"
  /** The element that gets the focus back. */
  opener: HTMLElement | null
}

type Action = (session: ListedSession) => unknown

export function SidebarMenu(props: MenuRequest & { controller: SessionSidebarController; onClose: () => void }) {
  const { t } = useLanguage()
  // Read once, as the items act after the menu is gone.
  const { row, opener, controller } = untrack(() => ({ ...props }))
  const isOpenedByKey = opener?.matches(":focus-visible")

  function close() {
    props.onClose()
    opener?.focus({ preventScroll: true })
  }

  /** Highlights the first item, like a menu that is opened by its own trigger. */
  const highlightFirstItem = (menu: EventTarget) =>
    setTimeout(() => menu.dispatchEvent(new KeyboardEvent("keydown", { key: "ArrowDown", bubbles: true })))

  return (
    <Menu open onOpenChange={close} placement={props.placement} getAnchorRect={() => props.anchor}>
      <Menu.Portal>
        <Menu.Content
          actionKeys
          class="qv-session-menu"
          aria-label={t(row.kind === "project" ? "quorvel.projectMenu.actions" : "quorvel.sessionMenu.actions")}
          on:focus={{
            once: true,
            handleEvent: ({ currentTarget }) => isOpenedByKey && highlightFirstItem(currentTarget)
          }}
          onCloseAutoFocus={(event) => event.preventDefault()}
        >
          {row.kind === "project" ? (
            <ProjectItems directory={row.project.directory} controller={controller} />
          ) : (
            <SessionItems row={row} controller={controller} isOpenedByKey={isOpenedByKey} />
          )}
        </Menu.Content>
      </Menu.Portal>
    </Menu>
  )
}

function ProjectItems(props: { directory: string; controller: SessionSidebarController }) {
  const { t } = useLanguage()
  return (
    <>
      <Menu.Item deferSelect shortcut="N" onSelect={() => void props.controller.start(props.directory)}>
        {t("quorvel.sessions.start")}
      </Menu.Item>
      <Menu.Item deferSelect shortcut="E" onSelect={() => void props.controller.editProject(props.directory)}>
        {t("dialog.project.edit.title")}
      </Menu.Item>
    </>
  )
}

function SessionItems(props: {
  row: SidebarRow & { kind: "session" | "draft" }
  controller: SessionSidebarController
  isOpenedByKey: boolean | undefined
}) {
  const { t } = useLanguage()
  const { row, controller, isOpenedByKey } = untrack(() => ({ ...props }))
  const { organization, activity, menu } = controller

  async function perform(action: Action) {
    if (controller.menuDisabled()) return
    const session = row.kind === "session" ? row.session : await controller.draftMenu.promote(row.draft)
    if (session) await action(session)
    if (document.activeElement !== document.body) return
    // The row's button was disabled, or the row has moved to another group.
    const item = findRow(row.key)?.querySelector<HTMLElement>('[data-slot="item"]')
    if (item) item.focus()
    // An archived row is gone. With the keyboard, the user stays in the list.
    else if (!isOpenedByKey) focusEditor(activeEditor())
  }

  function toggleUnread({ id }: ListedSession) {
    if (activity.isUnread(id)) activity.markViewed(id)
    else organization.markUnread(id, true)
  }

  const isArchived = row.group.kind === "archived"

  const Item = (item: ParentProps<{ action: Action; shortcut?: string; danger?: boolean; title?: string }>) => (
    <Menu.Item
      deferSelect
      shortcut={item.shortcut}
      title={item.title}
      {...(item.danger && { variant: "danger" })}
      disabled={controller.menuDisabled()}
      onSelect={() => void perform(item.action)}
    >
      {item.children}
    </Menu.Item>
  )

  const Submenu = (submenu: ParentProps<{ label: string }>) => (
    <Menu.Sub overlap>
      <Menu.SubTrigger disabled={controller.menuDisabled()}>{submenu.label}</Menu.SubTrigger>
      <Menu.Portal>
        <Menu.SubContent class="qv-session-submenu">{submenu.children}</Menu.SubContent>
      </Menu.Portal>
    </Menu.Sub>
  )

  return (
    <>
      <Submenu label={t("quorvel.sessionMenu.openIn")}>
        <Menu.Item
          onSelect={() => (row.kind === "session" ? controller.open(row.session) : controller.openDraft(row.draft))}
        >
          {t("quorvel.sessionMenu.currentWindow")}
        </Menu.Item>
        <Item action={menu.openWindow}>{t("quorvel.sessionMenu.newWindow")}</Item>
      </Submenu>
      <Menu.Separator />
      <Item shortcut="P" action={({ id }) => organization.togglePin(id)}>
        {t(organization.isPinned(row.key) ? "quorvel.sessionMenu.unpin" : "quorvel.sessionMenu.pin")}
      </Item>
      <Item shortcut="U" action={toggleUnread}>
        {t(activity.isUnread(row.key) ? "quorvel.sessionMenu.read" : "quorvel.sessionMenu.unread")}
      </Item>
      <Item shortcut="R" action={(session) => menu.openDialog("rename", session)}>
        {t("common.rename")}
      </Item>
      <Item shortcut="F" action={menu.fork}>
        {t("quorvel.sessionMenu.fork")}
      </Item>
      <Menu.Separator />
      <Submenu label={t("quorvel.sessionMenu.move")}>
        <Item action={({ id }) => organization.moveToSection(id, DEFAULT_SECTION)}>
          {t("quorvel.sessionMenu.defaultSection")}
        </Item>
        <For each={organization.sections()}>
          {(section) => (
            <Item title={section.name} action={({ id }) => organization.moveToSection(id, section.id)}>
              {section.name}
            </Item>
          )}
        </For>
        <Menu.Separator />
        <Item action={(session) => menu.openDialog("section", session)}>{t("quorvel.sessionMenu.newSection")}</Item>
      </Submenu>
      <Menu.Separator />
      <Item shortcut="A" action={isArchived ? menu.restore : menu.archive}>
        {t(isArchived ? "quorvel.sessionMenu.restore" : "common.archive")}
      </Item>
      {row.kind === "session" ? (
        <Item shortcut="D" danger action={(session) => menu.openDialog("delete", session)}>
          {t("common.delete")}
        </Item>
      ) : (
        <Menu.Item deferSelect shortcut="D" variant="danger" onSelect={() => void controller.discardDraft(row.draft)}>
          {t("common.delete")}
        </Menu.Item>
      )}
    </>
  )
}

const findRow = (key: string) =>
  [...document.querySelectorAll<HTMLElement>("[data-session-row]")].find(({ dataset }) => dataset["sessionRow"] === key)
