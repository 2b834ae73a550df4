import { createSignal, For, Match, onCleanup, Switch } from "solid-js"
import type { BrowserTab } from "#common/bridge/browser.ts"
import { useResearchPanel } from "#renderer/browser/browser-controller.ts"
import { focusAddressField } from "#renderer/browser/toolbar.tsx"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { Loader } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { PanelTabs } from "#renderer/kit/panel/tabs.tsx"
import { createUserInputWatch } from "#renderer/kit/panel/user-input.ts"
import { keepSelectedInView } from "#renderer/kit/scroll/selected-tab.ts"
import { matchKeybind, parseKeybind } from "#renderer/platform/command/keybind.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "#renderer/kit/scroll/fade.css"

const CONTROLS = '[data-component="research-browser"], [data-component="research-browser-toolbar"]'

/** The browser's tabs. Their tooltips are native ones, because the web page would cover any that this page draws. */
export function BrowserTabs() {
  const { t } = useLanguage()
  const { bridge, state, openTab, switchTab, closeTab } = useResearchPanel()
  const selected = () => state.page.activeTabId ?? ""
  const userInput = createUserInputWatch()
  const select = (id: string) => userInput.isRecent() && id !== selected() && switchTab(id)

  function startTab() {
    openTab()
    focusAddressField()
  }
  onCleanup(bridge.subscribeNewTab(startTab))

  /** With the keyboard in the browser's controls, the shortcuts for tabs mean its own, as they do in a web page. */
  function runShortcut(event: KeyboardEvent) {
    if (!(event.target instanceof Element) || !event.target.closest(CONTROLS)) return
    const tab = state.page.tabs.find(({ active }) => active)
    if (matchKeybind(parseKeybind("mod+t"), event)) startTab()
    else if (tab && matchKeybind(parseKeybind("mod+w"), event)) closeTab(tab)
    else return
    event.preventDefault()
  }
  addEventListener("keydown", runShortcut, true)
  onCleanup(() => removeEventListener("keydown", runShortcut, true))

  return (
    <div data-slot="tabs">
      {/* Selecting a tab moves the focus into its page, so arrow keys only move between tabs and Enter selects. */}
      <PanelTabs value={selected()} onChange={select} activationMode="manual">
        <PanelTabs.List
          ref={(list: HTMLElement) => {
            userInput.watch(list)
            keepSelectedInView(list, selected)
          }}
          data-fade-ends=""
          aria-label={t("quorvel.browser.tabs")}
        >
          <For each={state.page.tabs}>
            {(tab) => {
              const close = () => closeTab(tab)
              return (
                <PanelTabs.Trigger
                  value={tab.id}
                  title={tab.title || tab.url}
                  onMiddleClick={close}
                  closeButton={
                    <PanelTabs.CloseButton
                      title={t("quorvel.browser.closeTab")}
                      aria-label={t("quorvel.browser.closeTab")}
                      onClick={close}
                    />
                  }
                >
                  <BrowserTabIcon tab={tab} />
                  <span data-slot="name">{tab.title || t("quorvel.browser.newTab")}</span>
                </PanelTabs.Trigger>
              )
            }}
          </For>
        </PanelTabs.List>
      </PanelTabs>
      <IconButton
        icon="plus"
        variant="ghost"
        title={t("quorvel.browser.newTab")}
        aria-label={t("quorvel.browser.newTab")}
        onClick={startTab}
      />
    </div>
  )
}

function BrowserTabIcon(props: { tab: BrowserTab }) {
  const [brokenIcon, setBrokenIcon] = createSignal<string>()
  return (
    <Switch fallback={<Icon name="browser" />}>
      <Match when={props.tab.loading}>
        <Loader width={14} height={14} />
      </Match>
      <Match when={props.tab.favicon !== brokenIcon() && props.tab.favicon}>
        {(source) => (
          <img src={source()} alt="" width={16} height={16} draggable={false} onError={() => setBrokenIcon(source())} />
        )}
      </Match>
    </Switch>
  )
}
