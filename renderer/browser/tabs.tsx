import { createSignal, For, Match, Switch } from "solid-js"
import type { BrowserTab } from "#common/bridge/browser.ts"
import { useResearchPanel } from "#renderer/browser/browser-controller.ts"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { LoaderV2 } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { TabsV2 } from "#renderer/kit/panel/tabs.tsx"
import { createUserGate } from "#renderer/kit/panel/user-gate.ts"
import { keepSelectedInView } from "#renderer/kit/scroll/selected-tab.ts"
import { failed } from "#renderer/platform/failed.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "#renderer/kit/scroll/fade.css"

/** The browser's tabs. Their tooltips are native ones, because the web page would cover any that this page draws. */
export function BrowserTabs() {
  const { t } = useLanguage()
  const { bridge, state } = useResearchPanel()
  const selected = () => state.page.activeTabId ?? ""
  const byUser = createUserGate()
  const select = (id: string) =>
    byUser.isOpen() && id !== selected() && void bridge.switchTab(id).catch(failed("switch the web page"))

  return (
    <div data-slot="tabs">
      {/* Selecting a tab moves the focus into its page, so arrow keys only move between tabs and Enter selects. */}
      <TabsV2 value={selected()} onChange={select} activationMode="manual">
        <TabsV2.List
          ref={(list: HTMLElement) => {
            byUser.watch(list)
            keepSelectedInView(list, selected)
          }}
          data-fade-ends=""
          aria-label={t("quorvel.browser.tabs")}
        >
          <For each={state.page.tabs}>
            {(tab) => {
              const close = () => void bridge.closeTab(tab.id).catch(failed("close the web page"))
              return (
                <TabsV2.Trigger
                  value={tab.id}
                  title={tab.title || tab.url}
                  onMiddleClick={close}
                  closeButton={
                    <TabsV2.CloseButton
                      title={t("quorvel.browser.closeTab")}
                      aria-label={t("quorvel.browser.closeTab")}
                      onClick={close}
                    />
                  }
                >
                  <BrowserTabIcon tab={tab} />
                  <span data-slot="name">{tab.title || t("quorvel.browser.newTab")}</span>
                </TabsV2.Trigger>
              )
            }}
          </For>
        </TabsV2.List>
      </TabsV2>
      <IconButton
        icon="plus"
        variant="ghost"
        title={t("quorvel.browser.newTab")}
        aria-label={t("quorvel.browser.newTab")}
        onClick={() => void bridge.newTab().catch(failed("open a web page"))}
      />
    </div>
  )
}

function BrowserTabIcon(props: { tab: BrowserTab }) {
  const [broken, setBroken] = createSignal<string>()
  return (
    <Switch fallback={<Icon name="browser" />}>
      <Match when={props.tab.loading}>
        <LoaderV2 width={14} height={14} />
      </Match>
      <Match when={props.tab.favicon !== broken() && props.tab.favicon}>
        {(source) => (
          <img src={source()} alt="" width={16} height={16} draggable={false} onError={() => setBroken(source())} />
        )}
      </Match>
    </Switch>
  )
}
