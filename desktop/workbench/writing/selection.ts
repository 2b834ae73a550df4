// Which document the agent works on. A conversation has one of its own, and that of the account is for all others.

import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { WritingRefusal } from "#desktop/workbench/writing/refusal.ts"

interface Scope {
  client: QuorvelClient
  userID: string
}

type Next = string | null | undefined

/** `serve` carries out a selection in the name of the account. */
export function createWritingSelect<Caller, Answer>(
  serve: (caller: Caller, select: (scope: Scope) => Promise<null>) => Promise<Answer>
) {
  /** The newest call of each conversation. */
  const newest = new Map<string, Promise<Answer>>()

  return (caller: Caller, documentID: Next, sessionID?: string | null, accountID?: string) => {
    const key = sessionID ?? ""
    const isNewest = () => newest.get(key) === call
    const call = Promise.allSettled([newest.get(key)]).then(() =>
      // Asked only now that the account is confirmed: calls of one moment arrive one by one.
      serve(caller, (scope) => {
        if (!isNewest()) throw new WritingRefusal("superseded")
        return select(scope, documentID, sessionID, accountID)
      })
    )
    newest.set(key, call)
    return call.finally(() => isNewest() && newest.delete(key))
  }
}

async function select({ client, userID }: Scope, documentID: Next, sessionID?: string | null, accountID?: string) {
  if (accountID && accountID !== userID) throw new WritingRefusal("login")
  if (!sessionID) await client.writingSelection(documentID)
  else if ((await client.wordSelection(sessionID, documentID, userID)) !== documentID && documentID)
    throw new WritingRefusal("invalid")
  return null
}
