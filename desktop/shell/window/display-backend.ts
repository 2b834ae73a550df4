// Chromium chooses between X11 and Wayland before any code of the app runs, so the user's choice must be a switch.

export const DISPLAY_BACKEND_KEY = "displayBackend"

const WAYLAND = "--ozone-platform=wayland"

/** Lays the choice over the arguments of an earlier start. Without a Wayland session no window would open with it. */
export function withDisplayBackend(args: string[], chosen: unknown) {
  const others = args.filter((arg) => arg !== WAYLAND)
  return chosen === "wayland" && process.env["WAYLAND_DISPLAY"] ? [...others, WAYLAND] : others
}
