// The choice between X11 and Wayland. Chromium makes it before any code of the app runs, so it has to be a command-line
// switch.

export const DISPLAY_BACKEND_KEY = "displayBackend"

const WAYLAND = "--ozone-platform=wayland"

/**
 * Adds the user's choice to the arguments for the next start. Wayland is ignored without a Wayland session, because no
 * window would open.
 */
export function withDisplayBackend(args: string[], chosen: unknown) {
  const others = args.filter((arg) => arg !== WAYLAND)
  return chosen === "wayland" && process.env["WAYLAND_DISPLAY"] ? [...others, WAYLAND] : others
}
