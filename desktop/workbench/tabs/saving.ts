// Asks the page of a web product to save, and stops waiting if the page ends or hangs.

import { randomUUID } from "node:crypto"
import type { WebContents } from "electron"
import { resolvesWithin } from "#desktop/shell/resolves-within.ts"
import { FROM_PAGE, TO_PAGE } from "#desktop/workbench/injected/bridge/messages.ts"

/** Needed because Electron detects that a page hangs only after the user clicks or types in it. */
const RESPONSE_TIMEOUT_MS = 10_000

export function createPageSaver(page: WebContents) {
  let request: { requestID: string; answer: PromiseWithResolvers<boolean>; timer: NodeJS.Timeout } | undefined

  function requestSave() {
    const requestID = randomUUID()
    page.send(TO_PAGE.save, requestID)
    return { requestID, answer: Promise.withResolvers<boolean>(), timer: setTimeout(cancel, RESPONSE_TIMEOUT_MS) }
  }

  function settle(isSaved: boolean) {
    clearTimeout(request?.timer)
    request?.answer.resolve(isSaved)
    request = undefined
  }
  const cancel = () => settle(false)

  page.ipc.on(FROM_PAGE.saving, (_, requestID: unknown) => {
    if (request?.requestID === requestID) clearTimeout(request?.timer)
  })
  page.ipc.on(FROM_PAGE.saved, (_, requestID: unknown, isSaved: unknown) => {
    if (request && request.requestID === requestID) settle(isSaved === true)
  })
  // In these cases, the document can't answer any more.
  page.on("did-navigate", cancel).on("unresponsive", cancel).on("render-process-gone", cancel).once("destroyed", cancel)

  return {
    /** Cancels the request, for example if the user doesn't want to wait. */
    cancel,
    /** Resolves with true if the page has saved everything, and with false if it has no handler. */
    async save(timeoutMs: number) {
      if (page.isDestroyed() || page.isCrashed()) return false
      const { answer } = (request ??= requestSave())
      if (!(await resolvesWithin(timeoutMs, answer.promise)) && request?.answer === answer) cancel()
      return answer.promise
    }
  }
}
