// What a page needs to join the shared text of a writing document.

import type { DesktopAccount } from "#common/bridge/account.ts"
import type { WritingTicket } from "#common/bridge/writing.ts"
import { recordOf, textOf } from "#desktop/cloud/answer.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { collaborationURL } from "#desktop/workbench/latex/collaboration.ts"
import type { SignInSync } from "#desktop/workbench/sign-in/sync.ts"
import { isWritingID } from "#desktop/workbench/writing/files.ts"
import { WritingRefusal } from "#desktop/workbench/writing/refusal.ts"
import { writingPath } from "#desktop/workbench/writing/routes.ts"

interface Scope {
  client: QuorvelClient
  sync: Pick<SignInSync, "sharedSession">
  account: DesktopAccount
}

const TIMEOUT_MS = 10_000

/**
 * Checks the id before anything else, so a malformed one is refused without a request. Without a
 * configured server the result is null, and the session isn't read. The role is requested before
 * the identity, so if the first request fails, the second isn't sent.
 */
export async function writingTicket(
  { client, sync, account }: Scope,
  documentID: string
): Promise<WritingTicket | null> {
  if (!isWritingID(documentID)) throw new WritingRefusal("invalid")
  const url = collaborationURL()
  if (!url) return null
  const token = (await sync.sharedSession())?.access_token
  if (!token) throw new WritingRefusal("login")

  // Both requests name the user of the given account, and the ticket carries the same ID.
  const { userID } = account
  const read = async (path: string) => recordOf(await client.request("GET", path, { userID, timeoutMs: TIMEOUT_MS }))
  const { role } = await read(`/writing/hocuspocus/auth?document_id=${encodeURIComponent(documentID)}`)
  const { name, color_idx: colorIndex } = await read(writingPath("documents", documentID, "collab-identity"))
  // `||` lets an empty name fall through to the account's name and then to the user ID, where `??`
  // would keep it.
  return { url, token, documentID, userID, name: textOf(name) || account.name || userID, role, colorIndex }
}
