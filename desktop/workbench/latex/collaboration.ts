// Creates tickets with which a page can join the shared text of a file.

import { isRecord } from "#common/json.ts"
import type { CollaborationTicket } from "#common/latex/records.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { endpoint } from "#desktop/cloud/settings.ts"
import type { SignInSync } from "#desktop/workbench/sign-in/sync.ts"

interface Scope {
  client: QuorvelClient
  sync: Pick<SignInSync, "sharedSession">
  userID: string
}

const CHECK_TIMEOUT_MS = 10_000

export async function collaborationTicket(
  { client, sync, userID }: Scope,
  fileID: string
): Promise<CollaborationTicket> {
  const url = collaborationURL()
  if (!url) throw new Error("No collaboration server is set")
  const token = (await sync.sharedSession())?.access_token
  if (!token) throw new Error("There is no access token")
  const route = `/latex/hocuspocus/auth?file_id=${encodeURIComponent(fileID)}`
  if (!isRecord(await client.request("GET", route, { userID, timeoutMs: CHECK_TIMEOUT_MS })))
    throw new Error("Access to the file was not confirmed")
  return { url, token, userID, fileID }
}

/** Returns the server's address. It gets the token, so it has to fulfil the same security rules as other services. */
export function collaborationURL() {
  const url = process.env["RZ_HOCUSPOCUS_URL"]?.trim()
  if (url) endpoint(url.replace(/^ws/i, "http"))
  return url || undefined
}
