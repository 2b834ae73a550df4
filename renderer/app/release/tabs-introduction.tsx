// Explains tabs once to users who come from the classic design.

import { createSignal, For, Show } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { Drawer, DrawerContent, DrawerTitle } from "#renderer/kit/dialog/drawer.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import "./tabs-introduction.css"

/**
 * Each name is the end of a text key, so "organize" shows `help.tabs.organize`. The paragraphs
 * follow this order, and a new name needs a text in each language. `as const` keeps the names
 * literal, so that the composed keys can be checked.
 */
const TOPICS = ["sessions", "organize", "persistence", "worktrees"] as const

export default function TabsInfoPopup() {
  const { general } = useSettings()
  const platform = usePlatform()
  const { t } = useLanguage()
  // Kept apart from the settings: it only says whether the explanation is open now, and is false
  // again after a new mount.
  const [open, setOpen] = createSignal(false)

  // Dismissing removes the card with the button that was clicked. The drawer is outside of that
  // `Show`, so it can open nevertheless.
  function explain() {
    general.dismissTabsToast()
    setOpen(true)
  }

  // The card needs the new design and a pending introduction, while the drawer depends on `open`
  // alone. The small button dismisses the card without an explanation. The drawer comes from the
  // end of the line, which is the left side in a right-to-left language.
  return (
    <>
      <Show when={general.newLayoutDesigns() && general.shouldDisplayTabsToast()}>
        <aside data-component="tabs-card" aria-label={t("help.tabs.toast.ariaLabel")}>
          <button type="button" data-slot="tabs-card-main" onClick={explain}>
            <Illustration />
            <strong>{t("help.tabs.title")}</strong>
            <span>{t("help.tabs.description")}</span>
          </button>
          <IconButton
            variant="ghost-muted"
            size="small"
            icon="xmark-small"
            aria-label={t("help.tabs.toast.dismiss")}
            title={t("help.tabs.toast.dismiss")}
            onClick={general.dismissTabsToast}
          />
        </aside>
      </Show>
      <Drawer open={open()} onOpenChange={setOpen} side={document.dir === "rtl" ? "left" : "right"}>
        <DrawerContent data-slot="tabs-drawer" data-windows={flag(platform.frameless && platform.os === "windows")}>
          <header>
            {t("help.tabs.date")}
            <IconButton
              variant="ghost-muted"
              icon="xmark-small"
              aria-label={t("common.close")}
              onClick={() => setOpen(false)}
            />
          </header>
          <article>
            <DrawerTitle>{t("help.tabs.title")}</DrawerTitle>
            <p>{t("help.tabs.introduction")}</p>
            <Illustration />
            <For each={TOPICS}>{(topic) => <p>{t(`help.tabs.${topic}`)}</p>}</For>
          </article>
        </DrawerContent>
      </Drawer>
    </>
  )
}

/** Draws three tabs above a page in the colours of the theme. */
const Illustration = () => (
  <span data-slot="tabs-illustration" aria-hidden="true">
    <i />
    <i />
    <i />
  </span>
)
