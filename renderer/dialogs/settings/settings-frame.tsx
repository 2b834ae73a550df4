// Shows a list of settings pages beside the selected one. Each design has its own pages.

import { Dialog as Base } from "@kobalte/core/dialog"
import { type Component, For, untrack } from "solid-js"
import { DialogFrame, DialogHeader } from "#renderer/kit/dialog/dialog-frame.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import { Tabs } from "#renderer/kit/panel/tabs.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import type { SettingsTab } from "#renderer/platform/settings/settings-dialog-context.tsx"
import "./settings-dialog.css"

const SECTIONS = ["desktop", "server"] as const

interface Page {
  tab: SettingsTab
  section: (typeof SECTIONS)[number]
  icon: IconName
  /** Undefined if the page doesn't apply to this platform. */
  View: Component | undefined
}

export function SettingsFrame(props: { pages: readonly Page[]; defaultTab: SettingsTab | undefined }) {
  const platform = usePlatform()
  const { t } = useLanguage()
  const pages = untrack(() => props.pages.flatMap(({ View, ...page }) => (View ? [{ ...page, View }] : [])))
  const initialTab = untrack(() => pages.find(({ tab }) => tab === props.defaultTab)?.tab ?? "general")

  return (
    <DialogFrame size="x-large" variant="settings" bodyLayout="edge-to-edge" containerClass="qv-settings">
      <Base.Title class="sr-only">{t("settings.title")}</Base.Title>
      <Tabs variant="settings" orientation="vertical" defaultValue={initialTab}>
        <nav>
          <Tabs.List aria-label={t("settings.title")}>
            <For each={SECTIONS}>
              {(section) => (
                <>
                  <Tabs.SectionTitle>{t(`settings.group.${section}`)}</Tabs.SectionTitle>
                  <For each={pages.filter((page) => page.section === section)}>
                    {({ tab, icon }) => (
                      <Tabs.Trigger value={tab} autofocus={tab === initialTab}>
                        <Icon name={icon} />
                        {t(`settings.tab.${tab}`)}
                      </Tabs.Trigger>
                    )}
                  </For>
                </>
              )}
            </For>
          </Tabs.List>
          <footer>{`${t("app.name.desktop")} ${platform.version}`}</footer>
        </nav>
        <For each={pages}>
          {(page) => (
            <Tabs.Content value={page.tab}>
              <page.View />
            </Tabs.Content>
          )}
        </For>
      </Tabs>
      <DialogHeader closeLabel={t("common.close")} />
    </DialogFrame>
  )
}
