import type { ParentProps } from "solid-js"
import { useData } from "#renderer/state/directory/data.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { readConversation } from "#renderer/sync/session/data.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { announceQuorvelSessionFiles } from "#renderer/workbench/files/activity/announce.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import { accountKey } from "#renderer/workbench/shell/state/account.ts"

/** Wraps a session's page, and reports what the session does to files. */
export function SessionFilesProvider(props: ParentProps) {
  const [{ state }, sdk, sync, data] = [useShell(), useSDK(), useSync(), useData()]
  announceQuorvelSessionFiles(
    () => ({ id: data.sessionID, owner: accountKey(state), serverURL: sdk().url, directory: sdk().directory }),
    {
      read: (id) => readConversation(data.store, id),
      history: (id) => (!data.store.message[id] ? "loading" : sync().session.history.more(id) ? "partial" : "complete"),
      revertedFrom: (id) => sync().session.get(id)?.revert?.messageID
    }
  )
  return <>{props.children}</>
}
