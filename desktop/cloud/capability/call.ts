// Calls a capability of the backend by its name.

import { messageText } from "#common/native/message-text.ts"
import { ecosystemRequest } from "#desktop/cloud/capability/build.ts"
import { latexPdf } from "#desktop/cloud/latex/pdf.ts"
import { hideReverted, withoutReverted } from "#desktop/cloud/latex/reverted-edits.ts"
import { download, request, type RequestOptions } from "#desktop/cloud/request/request.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

export type CallOptions = Pick<RequestOptions, "signal" | "userID">

/**
 * Writes and metered calls get more time: after a time-out their outcome is unknown, and a metered call may have been
 * charged.
 */
const TIMEOUT_MS = { read: 20_000, write: 60_000, metered: 300_000 }
const FILE_TIMEOUT_MS = 120_000

export async function ecosystem(cloud: Cloud, name: string, parameters: unknown, options: CallOptions = {}) {
  const { method, path, body, effect } = ecosystemRequest(name, parameters)
  if (name === "latex.accept" && !(await withoutReverted(cloud, { batch_id: String(body?.["batch_id"]) })))
    throw new Error(messageText("local.editGone"))
  const answer = request(cloud, method, path, { ...options, payload: body, timeoutMs: TIMEOUT_MS[effect] })
  if (name === "latex.pending") return hideReverted(cloud, await answer)
  return effect === "read" ? answer : answer.finally(() => cloud.latexListings.clear())
}

/** Calls a capability that answers with a file. */
export async function ecosystemFile(cloud: Cloud, name: string, parameters: unknown, options: CallOptions = {}) {
  const { method, path, body } = ecosystemRequest(name, parameters)
  if (name === "latex.pdf") return latexPdf(cloud, await request(cloud, method, path, options), options.signal)
  return download(cloud, method, path, { ...options, payload: body, timeoutMs: FILE_TIMEOUT_MS })
}
