/*
 * Renders the open tabs of the window as a row in the title bar, followed by a button for a new
 * one. The strip from `createTabStrip` supplies the visible keys and the actions. A slot is
 * rendered per key; it looks up its tab, picks the component for a draft or a session, and sends
 * selecting and closing back to the strip. The sorting component, once loaded, reports the dragged
 * key through a signal shared with the slots, and the new position through `strip.move`.
 */
import { createSignal, For, lazy, onMount, Show } from "solid-js"
import { watchDraftFolders } from "#renderer/app/tabs/draft-files.ts"
import { TabNavItem } from "#renderer/app/tabs/session/session-tab.tsx"
import { createTabStrip, type TabStrip } from "#renderer/app/tabs/tab-strip-controller.ts"
import { Tab, type TabProps } from "#renderer/app/tabs/window-tab.tsx"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { flag } from "#renderer/kit/part.ts"
import { TooltipKeybind } from "#renderer/kit/popup/tooltip.tsx"
import { keepSelectedInView } from "#renderer/kit/scroll/selected-tab.ts"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { type DraftTab, tabHref, tabKey } from "#renderer/state/tabs/window-tab.ts"
import "#renderer/kit/scroll/fade.css"
import "./strip.css"

const TabSorting = lazy(() => import("#renderer/kit/panel/tab-sorting.tsx"))

export function TitlebarTabs() {
  const strip = createTabStrip()
  const command = useCommand()
  const { t } = useLanguage()
  watchDraftFolders()
  const [dragged, setDragged] = createSignal<string>()
  // The library for dragging is large, so it is only loaded when the pointer enters the tabs.
  const [needsSorting, setNeedsSorting] = createSignal(false)
  // Assigned by the `ref` of the nav, so `slotOf` and `keepSelectedInView` may only run once the
  // nav exists.
  let row!: HTMLElement

  // Compares the attribute instead of building a selector, so a key needs no escaping. The result
  // is undefined if no slot has the key.
  const slotOf = (key: string) => [...row.children].find((slot) => slot.getAttribute("data-key") === key)
  // The current tab can be missing from the visible keys, for example a session whose title is not
  // known yet. With the keys a and b and the current key c, this returns an empty string.
  const shownKey = () => strip.keys().find((key) => key === strip.currentKey()) ?? ""
  onMount(() => keepSelectedInView(row, shownKey))

  return (
    <>
      <nav
        ref={row}
        data-slot="titlebar-tabs"
        data-fade-ends=""
        aria-label={t("session.tab.list")}
        onPointerEnter={() => setNeedsSorting(true)}
      >
        <For each={strip.keys()}>{(key) => <TabSlot key={key} strip={strip} dragging={dragged() === key} />}</For>
      </nav>
      <Show when={needsSorting()}>
        <TabSorting keys={strip.keys()} slotOf={slotOf} onDrag={setDragged} onMove={strip.move} />
      </Show>
      <TooltipKeybind placement="bottom" title={t("command.session.new")} keybind={command.keybind("tab.new")}>
        <IconButton
          variant="ghost-muted"
          icon="plus"
          aria-label={t("command.session.new")}
          onClick={() => void strip.open()}
        />
      </TooltipKeybind>
    </>
  )
}

/**
 * `For` keeps a slot's element as long as its key stays in the list, so reordering moves elements
 * instead of recreating them. The keyed `Show` rebuilds the content when `find` returns a
 * different tab object.
 */
function TabSlot(props: { key: string; strip: TabStrip; dragging: boolean }) {
  const active = () => props.strip.currentKey() === props.key
  const select = () => props.strip.select(props.key)
  const close = () => props.strip.close(props.key)
  return (
    <div data-slot="titlebar-tab-slot" data-key={props.key} data-active={flag(active())}>
      <Show when={props.strip.find(props.key)} keyed>
        {(tab) =>
          tab.type === "draft" ? (
            <DraftTabItem tab={tab} active={active()} dragging={props.dragging} onNavigate={select} onClose={close} />
          ) : (
            <TabNavItem tab={tab} active={active()} dragging={props.dragging} onNavigate={select} onClose={close} />
          )
        }
      </Show>
    </div>
  )
}

function DraftTabItem(props: TabProps & { tab: DraftTab }) {
  const tabs = useTabs()
  const { t } = useLanguage()
  // `||` also replaces an empty title, not only a missing one.
  const title = () => tabs.info[tabKey(props.tab)]?.title || t("command.session.new")
  return <Tab {...props} href={tabHref(props.tab)} title={title()} hint={title()} icon={<Icon name="edit" />} />
}
