// The choice between X11 and Wayland. Chromium makes it before any code of the app runs, so it has to be a command-line
// switch.

export const DISPLAY_BACKEND_KEY = "displayBackend"

const WAYLAND = "--ozone-platform=wayland"
const X11 = "--ozone-platform=x11"

/** Adds the user's choice to the arguments that she has typed, unless they name a platform themselves. */
export const withDefaultBackend = (typed: string[], chosen: unknown) =>
  typed.some((arg) => arg.startsWith("--ozone-platform")) ? typed : withDisplayBackend(typed, chosen)

/**
 * Adds the user's choice to the arguments for the next start. Wayland is ignored without a Wayland session, because no
 * window would open. Without X11, the choice is left to Chromium.
 */
export function withDisplayBackend(args: string[], chosen: unknown) {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env
  const others = args.filter((arg) => arg !== WAYLAND && arg !== X11)
  if (chosen === "wayland" && WAYLAND_DISPLAY) return [...others, WAYLAND]
  // Chromium itself prefers Wayland, where input methods that need X11 don't reach it.
  return DISPLAY ? [...others, X11] : others
}
