// Calls a capability by its name. All of them are the backend's.

import { ecosystemRequest } from "#desktop/cloud/capability/build.ts"
import { latexPdf } from "#desktop/cloud/latex/pdf.ts"
import { download, request, type RequestOptions } from "#desktop/cloud/request/request.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

export type CallOptions = Pick<RequestOptions, "signal" | "userID">

/** Giving up on a change leaves its outcome unknown, and on a metered one wastes what it cost. */
const TIMEOUT_MS = { read: 20_000, write: 60_000, metered: 300_000 }
const FILE_TIMEOUT_MS = 120_000

export async function ecosystem(cloud: Cloud, name: string, parameters: unknown, options: CallOptions = {}) {
  const { method, path, body, effect } = ecosystemRequest(name, parameters)
  const answer = request(cloud, method, path, { ...options, payload: body, timeoutMs: TIMEOUT_MS[effect] })
  return effect === "read" ? answer : answer.finally(() => cloud.latexListings.clear())
}

/** For a capability whose answer is a file. */
export async function ecosystemFile(cloud: Cloud, name: string, parameters: unknown, options: CallOptions = {}) {
  const { method, path, body } = ecosystemRequest(name, parameters)
  if (name === "latex.pdf") return latexPdf(cloud, await request(cloud, method, path, options), options.signal)
  return download(cloud, method, path, { ...options, payload: body, timeoutMs: FILE_TIMEOUT_MS })
}
