import { createSignal, onCleanup } from "solid-js"
import { readPreference, writePreference } from "#renderer/kit/preference.ts"
import { createWindowWidth } from "#renderer/kit/window-width.ts"

export const SHELL_MOBILE_WIDTH = 760
export const WIDTH_KEY = "quorvel.sidebar.width"
const minWidth = 200
const defaultWidth = 248
const widthLimit = 420
const SAVE_DELAY_MS = 150

/** A narrow window shrinks the sidebar without changing the preferred width. */
export function createSidebarWidth() {
  const stored = Number(readPreference(WIDTH_KEY))
  const [preferred, setPreferred] = createSignal(stored >= minWidth && stored <= widthLimit ? stored : defaultWidth)
  const viewport = createWindowWidth()
  let timer: number | undefined

  const reservedWidth = () => (viewport() <= SHELL_MOBILE_WIDTH ? 48 : 360)
  const maxWidth = () => Math.max(minWidth, Math.min(widthLimit, viewport() - reservedWidth()))
  const clamp = (wanted: number) => Math.round(Math.min(maxWidth(), Math.max(minWidth, wanted)))
  const width = () => clamp(preferred())

  function setWidth(wanted: number) {
    if (!Number.isFinite(wanted)) return
    setPreferred(clamp(wanted))
    clearTimeout(timer)
    timer = setTimeout(save, SAVE_DELAY_MS)
  }

  function save() {
    clearTimeout(timer)
    timer = undefined
    writePreference(WIDTH_KEY, `${preferred()}`)
  }
  onCleanup(() => timer !== undefined && save())

  return { width, minWidth, maxWidth, setWidth, resetWidth: () => setWidth(defaultWidth) }
}
