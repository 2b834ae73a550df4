// The platform of the pages in a plain browser.

import { version } from "../../../package.json"
import { showSystemNotification } from "../notification.ts"
import { detectOS } from "../os.ts"
import type { Platform } from "../platform.ts"
import { createDraftStore } from "../storage/draft-store.ts"
import { createDraftDatabase } from "./draft-database.ts"
import { createLocalStores } from "./local-storage.ts"
import "./random-uuid.ts"
import { fetchEvents } from "./shared-events.ts"

const DEFAULT_SERVER = "defaultServerUrl"

export function createBrowserPlatform(): Platform {
  const storage = createLocalStores()
  return {
    platform: "web",
    os: detectOS(),
    version,
    storage,
    draftStore: createDraftStore(createDraftDatabase(storage("drafts"))),
    fetch: (input, init) => fetch(input, init),
    fetchEvents,
    openExternal(url) {
      // Links come from model text, and "javascript:" would run with the rights of this page.
      if (/^(https?|mailto):$/.test(URL.parse(url)?.protocol ?? "")) window.open(url, "_blank", "noopener,noreferrer")
      else console.warn("Refused to open a link that is no web or mail address")
    },
    async notify(title, description, onClick) {
      if (!("Notification" in window)) return
      // Asked also while the page has the focus: only then will the user see the question.
      const asking = Notification.permission === "default" && Notification.requestPermission()
      if (document.hasFocus() || ((await asking) || Notification.permission) !== "granted") return
      showSystemNotification(title, description, () => {
        window.focus()
        onClick?.()
      })
    },
    reload: () => location.reload(),
    restart: async () => location.reload(),
    getDefaultServer: async () => (await storage().getItem(DEFAULT_SERVER)) || null,
    setDefaultServer: (key) => (key ? storage().setItem(DEFAULT_SERVER, key) : storage().removeItem(DEFAULT_SERVER))
  }
}
