// Asks the page of a web product to save, and stops waiting if the page ends or hangs.

import { randomUUID } from "node:crypto"
import type { WebContents } from "electron"
import { resolvesWithin } from "#desktop/shell/resolves-within.ts"
import { FROM_PAGE, TO_PAGE } from "#desktop/workbench/injected/bridge/messages.ts"

/** Needed because Electron detects that a page hangs only after the user clicks or types in it. */
const SILENCE_LIMIT_MS = 10_000

export function createPageSaver(page: WebContents) {
  let asked: { requestID: string; answer: PromiseWithResolvers<boolean>; silence: NodeJS.Timeout } | undefined

  function ask() {
    const requestID = randomUUID()
    page.send(TO_PAGE.save, requestID)
    return { requestID, answer: Promise.withResolvers<boolean>(), silence: setTimeout(end, SILENCE_LIMIT_MS) }
  }

  function settle(isSaved: boolean) {
    clearTimeout(asked?.silence)
    asked?.answer.resolve(isSaved)
    asked = undefined
  }
  const end = () => settle(false)

  page.ipc.on(FROM_PAGE.saving, (_, requestID: unknown) => {
    if (asked?.requestID === requestID) clearTimeout(asked?.silence)
  })
  page.ipc.on(FROM_PAGE.saved, (_, requestID: unknown, isSaved: unknown) => {
    if (asked && asked.requestID === requestID) settle(isSaved === true)
  })
  // In these cases, the document can't answer any more.
  page.on("did-navigate", end).on("unresponsive", end).on("render-process-gone", end).once("destroyed", end)

  return {
    /** Cancels the request, for example if the user doesn't want to wait. */
    end,
    /** Resolves with true if the page has saved everything, and with false if it has no handler. */
    async save(limitMs: number) {
      if (page.isDestroyed() || page.isCrashed()) return false
      const { answer } = (asked ??= ask())
      if (!(await resolvesWithin(limitMs, answer.promise)) && asked?.answer === answer) end()
      return answer.promise
    }
  }
}
