// Quits in order where Windows would simply end the app: when the user logs out, an update restarts the computer, or
// Ctrl+C is pressed in the terminal.

import type { App, BrowserWindow } from "electron"

interface Application extends Pick<App, "quit"> {
  on(event: "browser-window-created", listener: (event: unknown, window: BrowserWindow) => void): unknown
}

/** `save` has to be synchronous, because Windows may end the app as soon as it returns. */
export function quitWhenSessionEnds(app: Application, save: () => void) {
  app.on("browser-window-created", (_, window) => {
    // Another program may still cancel the logout, so the app doesn't quit yet.
    window.on("query-session-end", save)
    window.on("session-end", () => {
      save()
      app.quit()
    })
  })
  if (process.platform !== "win32") return
  // Electron may not be notified of Ctrl+C. In that case, `npm start` closes its channel to the app.
  process.once("SIGINT", () => app.quit())
  process.once("disconnect", () => app.quit())
}
