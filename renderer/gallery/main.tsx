/*
 * Mounts the gallery as a page of its own, with every module in pages/ shown one after another.
 * The pages are loaded eagerly, so they are plain components by the time Gallery lists them.
 * Theme, platform, language and dialog providers wrap the whole tree, because the samples read
 * these contexts.
 */
import "#renderer/style.css"
import { type Component, For } from "solid-js"
import { render } from "solid-js/web"
import { SegmentedControl, SegmentedControlItem } from "#renderer/kit/control/segmented-control.tsx"
import { DialogProvider } from "#renderer/kit/dialog/stack.tsx"
import { Wordmark } from "#renderer/kit/display/logo.tsx"
import { ThemeProvider, useTheme } from "#renderer/kit/theme/theme-context.tsx"
import { ToastRegion } from "#renderer/kit/toast/region.tsx"
import { createBrowserPlatform } from "#renderer/platform/browser/platform.ts"
import { LanguageProvider } from "#renderer/platform/language/language.tsx"
import { PlatformProvider } from "#renderer/platform/platform.ts"
import "./gallery.css"

/** Each file in pages/ exports a component of exhibits. */
const pages = import.meta.glob<Component>("./pages/*.tsx", { import: "default", eager: true })

function Gallery() {
  const theme = useTheme()
  // The scheme is checked before it is stored, so an empty selection leaves the theme as it was.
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

// Gallery must stay inside ThemeProvider for useTheme and inside DialogProvider for the dialog
// samples. Without a root element the tree mounts in the body.
render(
  () => (
    <ThemeProvider>
      <PlatformProvider value={createBrowserPlatform()}>
        <LanguageProvider locale="zh">
          <DialogProvider>
            <Gallery />
          </DialogProvider>
          <ToastRegion />
        </LanguageProvider>
      </PlatformProvider>
    </ThemeProvider>
  ),
  document.getElementById("root") ?? document.body
)
