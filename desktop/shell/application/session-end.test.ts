/*
 * Plays the end of a Windows session with bare event emitters in place of Electron's app and
 * window, but with real draft stores on a scratch file. It checks that both events save
 * synchronously, and that only the second one quits.
 */
import { EventEmitter } from "node:events"
import { join } from "node:path"
import type { BrowserWindow } from "electron"
import { expect, onTestFinished, test } from "vitest"
import { quitWhenSessionEnds } from "#desktop/shell/application/session-end.ts"
import { createDesktopDraftStore } from "#desktop/shell/storage/drafts.ts"
import { scratchFolder } from "#test/scratch.ts"

test("when Windows ends the session, a draft is stored at once; the app quits only if the end wasn't cancelled", () => {
  const file = join(scratchFolder(), "drafts.sqlite")
  const drafts = createDesktopDraftStore(file)
  // A second store on the same file shows what has been written to disk, and not what `drafts` may
  // still hold in memory.
  const onDisk = createDesktopDraftStore(file)
  onTestFinished(() => [drafts, onDisk].forEach((store) => store.close()))
  const quits: string[] = []
  const app = Object.assign(new EventEmitter(), { quit: () => quits.push("quit") })
  const window = new EventEmitter() as BrowserWindow
  quitWhenSessionEnds(app, drafts.flush)
  app.emit("browser-window-created", {}, window)

  drafts.set("d", "第一章")
  window.emit("query-session-end")
  expect([onDisk.get("d"), quits]).toEqual(["第一章", []])
  // The user may go on typing between the two events, so the second one has to save again.
  drafts.set("d", "第一章，修改")
  window.emit("session-end")
  expect([onDisk.get("d"), quits]).toEqual(["第一章，修改", ["quit"]])
})
