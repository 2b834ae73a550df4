// Asks a product's page to save, and waits no longer than the page lives.

import { randomUUID } from "node:crypto"
import type { WebContents } from "electron"
import { within } from "#desktop/shell/within.ts"
import { FROM_PAGE, TO_PAGE } from "#desktop/workbench/injected/bridge/messages.ts"

/** Electron notices that a page hangs only when the user clicks or types there. */
const SILENCE_LIMIT_MS = 10_000

export function createSaving(page: WebContents) {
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
  // With its document gone, hung or replaced, nobody is left to answer.
  page.on("did-navigate", end).on("unresponsive", end).on("render-process-gone", end).once("destroyed", end)

  return {
    /** For a document that has been replaced by an error, and for a user who won't wait. */
    end,
    /** True when the page has saved everything. A page without a handler answers false at once. */
    async save(limitMs: number) {
      if (page.isDestroyed() || page.isCrashed()) return false
      const { answer } = (asked ??= ask())
      if (!(await within(limitMs, answer.promise)) && asked?.answer === answer) end()
      return answer.promise
    }
  }
}
