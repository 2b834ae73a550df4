// Asks a product's page to save, and waits no longer than the page lives.

import { randomUUID } from "node:crypto"
import type { WebContents } from "electron"
import { within } from "#desktop/shell/within.ts"
import { FROM_PAGE, TO_PAGE } from "../injected/bridge/messages.ts"

export function createSaving(page: WebContents) {
  let asked: { requestID: string; answer: PromiseWithResolvers<boolean> } | undefined

  function settle(isSaved: boolean) {
    asked?.answer.resolve(isSaved)
    asked = undefined
  }
  const end = () => settle(false)

  page.ipc.on(FROM_PAGE.saved, (_, requestID: unknown, isSaved: unknown) => {
    if (asked && asked.requestID === requestID) settle(isSaved === true)
  })
  // With its document gone, hung or replaced, nobody is left to answer.
  page.on("did-navigate", end).on("unresponsive", end).on("render-process-gone", end).once("destroyed", end)

  return {
    /** For a document that has been replaced by an error. */
    end,
    /** True when the page has saved everything. A page without a handler answers false at once. */
    async save(limitMs: number) {
      if (page.isDestroyed() || page.isCrashed()) return false
      if (!asked) {
        asked = { requestID: randomUUID(), answer: Promise.withResolvers() }
        page.send(TO_PAGE.save, asked.requestID)
      }
      const { answer } = asked
      if (!(await within(limitMs, answer.promise)) && asked?.answer === answer) end()
      return answer.promise
    }
  }
}
