import { type JSX, lazy, Show } from "solid-js"
import { Dynamic } from "solid-js/web"
import { TitlebarTabs } from "#renderer/app/tabs/strip.tsx"
import { createRouteHistory } from "#renderer/app/titlebar/history.ts"
import { WindowsAppMenu } from "#renderer/app/titlebar/titlebar-menu.tsx"
import { TitlebarUpdateButton } from "#renderer/app/titlebar/update.tsx"
import { flag } from "#renderer/kit/part.ts"
import { createWindowWidth, DESKTOP_WIDTH } from "#renderer/kit/window-width.ts"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { OperatingSystem } from "#renderer/platform/os.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { registerTitlebarMount, type TitlebarMountName } from "#renderer/state/titlebar.ts"
import "./titlebar.css"

const ClassicNavigation = lazy(() => import("#renderer/app/titlebar/classic.tsx"))
/** Only included in builds with VITE_DEBUG_BAR. */
const DebugTools = import.meta.env.VITE_DEBUG_BAR ? lazy(() => import("#renderer/app/debug/bar.tsx")) : undefined

export function Titlebar() {
  const platform = usePlatform()
  const { general } = useSettings()
  const { t } = useLanguage()
  const width = createWindowWidth()
  const history = createRouteHistory()
  const hasTabs = general.newLayoutDesigns
  const atBottom = () => hasTabs() && width() < DESKTOP_WIDTH && general.mobileTitlebarPosition() === "bottom"
  const style = () =>
    titlebarStyle({
      buttons: platform.frameless ? platform.os : undefined,
      fullscreen: platform.windowFullscreen?.() ?? false,
      zoom: platform.webviewZoom?.() ?? 1,
      height: hasTabs() ? v2TitlebarHeight : legacyTitlebarHeight
    })

  useCommand().register("titlebar", () => {
    const category = t("command.category.view")
    return [
      { id: "common.goBack", title: t("common.goBack"), category, keybind: "mod+[", onSelect: history.back },
      { id: "common.goForward", title: t("common.goForward"), category, keybind: "mod+]", onSelect: history.forward }
    ]
  })

  // Only a frameless window on macOS has the native menu bar.
  const hasMenu = platform.platform === "desktop" && platform.os && !(platform.os === "macos" && platform.frameless)

  return (
    <header
      data-component="titlebar"
      data-slot={hasTabs() ? "titlebar-v2" : "titlebar-classic"}
      data-bottom={flag(atBottom())}
      style={style()}
    >
      <div data-slot="titlebar-row">
        <Show when={hasMenu}>
          <WindowsAppMenu />
        </Show>
        <Show when={hasTabs()} fallback={<ClassicNavigation history={history} />}>
          <TitlebarTabs />
        </Show>
        <TitlebarMount name="center" />
        <TitlebarUpdateButton />
        <Dynamic component={DebugTools} />
        <TitlebarMount name="right" />
      </div>
    </header>
  )
}

const TitlebarMount = (props: { name: TitlebarMountName }) => (
  <div id={`kestrune-titlebar-${props.name}`} ref={(element) => registerTitlebarMount(props.name, element)} />
)

const legacyTitlebarHeight = 40
const v2TitlebarHeight = 36
const macTrafficLightsBaseWidth = 76
const windowsControlsBaseWidth = 138
const minTitlebarZoom = 0.6

interface TitlebarFacts {
  /** The system whose buttons cover the page, or undefined if the window has a native frame. */
  buttons: OperatingSystem | undefined
  fullscreen: boolean
  zoom: number
  height: number
}

/** The system draws its window buttons over the page, and their size doesn't change with the page's zoom. */
function titlebarStyle({ buttons, fullscreen, zoom, height }: TitlebarFacts): JSX.CSSProperties {
  const style = { height: `${height}px` }
  if (buttons === "macos") {
    const inset = fullscreen ? 0 : macTrafficLightsBaseWidth / zoom
    return { ...style, "min-height": `${height / zoom}px`, "padding-left": `${inset}px` }
  }
  if (buttons !== "windows") return style

  const clampedZoom = Math.min(Math.max(zoom, minTitlebarZoom), 1)
  return {
    ...style,
    "min-height": `${height / clampedZoom}px`,
    width: `env(titlebar-area-width, calc(100vw - ${windowsControlsBaseWidth / zoom}px))`,
    "--titlebar-counter-zoom": 1 / clampedZoom
  }
}
