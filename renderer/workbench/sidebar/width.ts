import { createWindowWidth } from "#renderer/kit/window-width.ts"
import { createStoredSignal } from "#renderer/platform/storage/stored-signal.ts"

export const SHELL_MOBILE_WIDTH = 760
export const WIDTH_KEY = "quorvel.sidebar.width"
const minWidth = 200
const defaultWidth = 248
const widthLimit = 420

/** A narrow window shrinks the sidebar without changing the preferred width. */
export function createSidebarWidth() {
  const [preferred, setPreferred] = createStoredSignal(WIDTH_KEY, (value) =>
    typeof value === "number" && value >= minWidth && value <= widthLimit ? value : defaultWidth
  )
  const viewport = createWindowWidth()

  const reservedWidth = () => (viewport() <= SHELL_MOBILE_WIDTH ? 48 : 360)
  const maxWidth = () => Math.max(minWidth, Math.min(widthLimit, viewport() - reservedWidth()))
  const clamp = (wanted: number) => Math.round(Math.min(maxWidth(), Math.max(minWidth, wanted)))
  const width = () => clamp(preferred())

  function setWidth(wanted: number) {
    if (Number.isFinite(wanted)) setPreferred(clamp(wanted))
  }

  return { width, minWidth, maxWidth, setWidth, resetWidth: () => setWidth(defaultWidth) }
}
