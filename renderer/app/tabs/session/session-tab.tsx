import { createSignal, Show } from "solid-js"
import { SessionTabAvatar } from "#renderer/app/tabs/session/avatar.tsx"
import { TabPreviewPopover } from "#renderer/app/tabs/session/preview.tsx"
import { RenameField } from "#renderer/app/tabs/session/rename.tsx"
import { createSessionTab } from "#renderer/app/tabs/session/session-tab-controller.ts"
import { Tab, type TabProps } from "#renderer/app/tabs/window-tab.tsx"
import { MenuV2 } from "#renderer/kit/menu/menu.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { type SessionTab, tabHref } from "#renderer/state/tabs/window-tab.ts"

export function TabNavItem(props: TabProps & { tab: SessionTab }) {
  const [session, { t }] = [createSessionTab(() => props.tab), useLanguage()]
  const [editing, setEditing] = createSignal(false)
  const [menuOpen, setMenuOpen] = createSignal(false)
  const [element, setElement] = createSignal<HTMLElement>()

  const openRename = () => !props.dragging && session.canRename() && setEditing(true)

  function closeRename(title: string | undefined) {
    if (!editing()) return
    setEditing(false)
    if (title !== undefined) void session.rename(title)
  }

  return (
    <MenuV2.Context onOpenChange={setMenuOpen}>
      <MenuV2.Context.Trigger ref={setElement} disabled={editing()}>
        <Tab
          {...props}
          href={tabHref(props.tab)}
          title={session.title()}
          icon={
            <SessionTabAvatar
              server={props.tab.server}
              sessionId={props.tab.sessionId}
              directory={session.directory()}
              project={session.project()}
            />
          }
          editor={
            <Show when={editing()}>
              <RenameField title={session.title()} onClose={closeRename} />
            </Show>
          }
          onRename={openRename}
        />
      </MenuV2.Context.Trigger>
      <MenuV2.Context.Portal>
        <MenuV2.Context.Content>
          <MenuV2.Item disabled={!session.canRename()} deferSelect onSelect={openRename}>
            {t("common.rename")}
          </MenuV2.Item>
          <MenuV2.Item deferSelect onSelect={props.onClose}>
            {t("common.closeTab")}
          </MenuV2.Item>
        </MenuV2.Context.Content>
      </MenuV2.Context.Portal>
      <TabPreviewPopover
        trigger={element()}
        blocked={props.dragging || editing() || menuOpen() || !session.isLoaded()}
        data={session.preview()}
      />
    </MenuV2.Context>
  )
}
