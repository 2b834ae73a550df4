// Shows the dialogs of a page: alert, confirm, prompt, and the question before it is left.

import type { Protocol } from "devtools-protocol"
import { fromBrowserURL, handlerOf } from "#desktop/host/browser/scheme.ts"
import type { Page } from "#desktop/host/contents/page.ts"
import { emitAndCheckPrevented } from "#desktop/host/electron-like.ts"
import { logFailure } from "#desktop/host/failure.ts"
import { texts } from "#desktop/host/system/dialog/texts.ts"

/** Electron's own options. They allow the user to stop repeated dialogs of a site. */
export type DialogPreferences = Pick<Electron.WebPreferences, "safeDialogs" | "safeDialogsMessage">

export function answerDialogs(page: Page, { safeDialogs, safeDialogsMessage: label = "" }: DialogPreferences) {
  const { channel, frame, owner, targetId } = page
  const askedHosts = new Set<string>()
  const silencedHosts = new Set<string>()
  channel.on("Page.javascriptDialogOpening", (dialog) => void answer(dialog).catch(logFailure("ask the user")))
  // A client at the debugging port may have answered the dialog.
  channel.on("Page.javascriptDialogClosed", () => frame.send("dismiss", page.targetId))

  async function answer({ type, url, message, defaultPrompt = "" }: Protocol.Page.JavascriptDialogOpeningEvent) {
    if (type === "beforeunload")
      return channel.send("Page.handleJavaScriptDialog", {
        accept: emitAndCheckPrevented(owner, "will-prevent-unload")
      })
    const address = fromBrowserURL(url)
    const host = URL.parse(address)?.host || address
    if (silencedHosts.has(host)) return channel.send("Page.handleJavaScriptDialog", { accept: false })

    const { ok, cancel } = texts[frame.language]
    const buttons = type === "alert" ? [ok] : [ok, cancel]
    const box = {
      message,
      // Shows the host of a foreign site, so that it can't ask for a password in the program's name.
      detail: handlerOf(address) ? "" : host,
      buttons,
      defaultId: 0,
      cancelId: 1,
      ...(safeDialogs && askedHosts.has(host) && { checkbox: { label, checked: false } }),
      ...(type === "prompt" && { input: defaultPrompt })
    }
    askedHosts.add(host)
    const { response, input, checked } = await frame.call("message", targetId, box)
    if (checked) silencedHosts.add(host)
    await channel.send("Page.handleJavaScriptDialog", { accept: response === 0, promptText: input })
  }
}
