import "#renderer/style.css"
import { type Component, For } from "solid-js"
import { render } from "solid-js/web"
import { SegmentedControl, SegmentedControlItem } from "#renderer/kit/control/segmented-control.tsx"
import { DialogProvider } from "#renderer/kit/dialog/stack.tsx"
import { Wordmark } from "#renderer/kit/display/logo.tsx"
import { UiI18nProvider } from "#renderer/kit/language/i18n.tsx"
import { createTranslator, loadDictionary } from "#renderer/kit/language/texts.ts"
import { ThemeProvider, useTheme } from "#renderer/kit/theme/theme-context.tsx"
import { ToastRegion } from "#renderer/kit/toast/region.tsx"
import "./gallery.css"

/** Each file in pages/ exports a component of exhibits. */
const pages = import.meta.glob<Component>("./pages/*.tsx", { import: "default", eager: true })

function Gallery() {
  const theme = useTheme()
  return (
    <main data-component="gallery">
      <header>
        <Wordmark />
        <SegmentedControl value={theme.colorScheme()} onChange={(scheme) => scheme && theme.setColorScheme(scheme)}>
          <SegmentedControlItem value="system">跟随系统</SegmentedControlItem>
          <SegmentedControlItem value="light">浅色</SegmentedControlItem>
          <SegmentedControlItem value="dark">深色</SegmentedControlItem>
        </SegmentedControl>
      </header>
      <For each={Object.values(pages)}>{(Page) => <Page />}</For>
    </main>
  )
}

const dictionary = await loadDictionary("zh")
const locale = () => "zh-Hans"

render(
  () => (
    <ThemeProvider>
      <UiI18nProvider value={{ intl: locale, ...createTranslator(() => dictionary, locale) }}>
        <DialogProvider>
          <Gallery />
        </DialogProvider>
        <ToastRegion />
      </UiI18nProvider>
    </ThemeProvider>
  ),
  document.getElementById("root") ?? document.body
)
