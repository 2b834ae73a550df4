// The visible tabs of the window, and their commands.

import { createMemo } from "solid-js"
import { adjacentTabKey, mergeVisibleTabOrder } from "#renderer/app/tabs/order.ts"
import { type CommandOption, useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { createTabWarmUp } from "#renderer/state/tabs/warm-up.ts"
import { indexOfTab, tabKey, type WindowTab } from "#renderer/state/tabs/window-tab.ts"

const POSITION_KEYS = 9

export type TabStrip = ReturnType<typeof createTabStrip>

export function createTabStrip() {
  const tabs = useTabs()
  const warmUp = createTabWarmUp()
  const command = useCommand()
  const { t } = useLanguage()
  const workbench = useShellSidebar()

  // The tab of a session is hidden until its title is known.
  const isShown = (tab: WindowTab) => tab.type === "draft" || tabKey(tab) in tabs.info || warmUp.isMissing(tab)
  const keys = createMemo(() => tabs.store.filter(isShown).map(tabKey))
  const currentKey = createMemo(() => {
    const tab = tabs.current()
    return tab && tabKey(tab)
  })

  const find = (key: string) => tabs.store.find((tab) => tabKey(tab) === key)

  async function close(key: string) {
    await tabs.closeTab(indexOfTab(tabs.store, key))
    // With the keyboard, the focus was on the close button, which no longer exists.
    if (document.activeElement === document.body) focusEditor(activeEditor())
  }

  async function open() {
    const shownKey = currentKey()
    const draft = await tabs.newTab()
    if (!draft || tabKey(draft) !== shownKey) return
    // The blank draft is open already, so no page is created that would take the focus.
    select(shownKey)
    focusEditor(activeEditor())
  }

  /** Also shows the conversation of a tab that is active already, because it may be covered or collapsed. */
  function select(key: string | undefined) {
    const tab = key && find(key)
    if (!tab) return
    workbench?.showConversation(tab.type === "draft" ? { draftID: tab.draftID } : { sessionID: tab.sessionId })
    if (key === currentKey()) workbench?.reveal()
    tabs.select(tab)
  }

  function move(key: string, to: number) {
    const order = keys()
      .filter((other) => other !== key)
      .toSpliced(to, 0, key)
    tabs.reorder(mergeVisibleTabOrder(tabs.store.map(tabKey), keys(), order))
  }

  const hiddenCommand = (id: string, title: string, keybind: string, onSelect: () => unknown): CommandOption => ({
    id,
    title,
    keybind,
    onSelect,
    category: "tab",
    hidden: true
  })
  const closeCurrent = (key: string) => workbench?.closeFocusedTab() || close(key)
  const step = (offset: number) => () => select(adjacentTabKey(keys(), currentKey(), offset))

  const options = createMemo(() => {
    const current = currentKey()
    const positions = keys().slice(0, POSITION_KEYS)
    return [
      {
        id: "tab.new",
        title: t("quorvel.sessions.start"),
        category: t("command.category.session"),
        keybind: "mod+t,mod+n",
        onSelect: open
      },
      ...(current ? [hiddenCommand("tab.close", t("command.tab.close"), "mod+w", () => closeCurrent(current))] : []),
      hiddenCommand("tab.next", t("command.tab.next"), "ctrl+tab,ctrl+pagedown", step(1)),
      hiddenCommand("tab.previous", t("command.tab.previous"), "ctrl+shift+tab,ctrl+pageup", step(-1)),
      ...positions.map((key, index) => {
        const number = index + 1
        return hiddenCommand(`tab.${number}`, t("command.tab.position", { number }), `mod+${number}`, () => select(key))
      }),
      {
        id: "tab.reopenClosed",
        title: t("command.tab.reopenClosed"),
        category: t("command.category.file"),
        keybind: "mod+shift+t",
        onSelect: tabs.reopenClosedTab
      }
    ]
  })
  // oxlint-disable-next-line solid/reactivity -- the registry tracks the list
  command.register("tabs", options)

  return { keys, currentKey, find, select, close, move, open }
}
