// Measures opening a long PDF and scrolling through it. The benchmark runs this in a page.

import "#renderer/style.css"
import { render } from "solid-js/web"
import { LatexPdfView } from "#renderer/latex/pdf/pdf-view.tsx"
import { createBrowserPlatform } from "#renderer/platform/browser/platform.ts"
import { LanguageProvider } from "#renderer/platform/language/language.tsx"
import { loadLocaleDict } from "#renderer/platform/language/locale.ts"
import { PlatformProvider } from "#renderer/platform/platform.ts"

/** A fast scroll of about three pages per second. */
const PIXELS_PER_FRAME = 45
const FRAMES = 240

const nextFrame = () => new Promise(requestAnimationFrame)

export async function measureReading(address: string) {
  const url = URL.createObjectURL(await (await fetch(address)).blob())
  const container = document.body.appendChild(document.createElement("div"))
  container.style.cssText = "width: 640px; height: 100vh"

  // Loaded before the clock starts, as in the application.
  await loadLocaleDict("zh")

  const opened = performance.now()
  const dispose = render(
    () => (
      <PlatformProvider value={createBrowserPlatform()}>
        <LanguageProvider locale="zh">
          <LatexPdfView url={url} />
        </LanguageProvider>
      </PlatformProvider>
    ),
    container
  )
  while (!container.querySelector('[data-slot="page"]:first-child canvas')) await nextFrame()
  const drawn = performance.now()

  let canvases = 0
  for (let frame = 0; frame < FRAMES; frame++) {
    container.querySelector('[data-slot="pdf-scroller"]')?.scrollBy(0, PIXELS_PER_FRAME)
    await nextFrame()
    canvases = Math.max(canvases, document.querySelectorAll("canvas").length)
  }
  const framesPerSecond = (1000 * FRAMES) / (performance.now() - drawn)

  dispose()
  container.remove()
  URL.revokeObjectURL(url)
  return { firstPageMs: drawn - opened, framesPerSecond, canvases }
}
