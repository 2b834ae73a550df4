// Sends a session's file activity from its page to the files panel, which is outside of the server's contexts.

import { type Accessor, createEffect, createMemo, createSignal, on, type ParentProps, untrack } from "solid-js"
import { sameJSON } from "#common/json.ts"
import type { SessionFileActivity } from "#renderer/platform/event/session.ts"
import { listenTo, sendEvent } from "#renderer/platform/event/window.ts"
import { useData } from "#renderer/state/directory/data.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { type Conversation, readConversation } from "#renderer/sync/session/data.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { messagesBeforeRevert } from "#renderer/timeline/model/turns.ts"
import {
  changedFiles,
  mergeActivity,
  sessionFileKey,
  sessionRuns,
  writtenSessionFiles
} from "#renderer/workbench/files/activity/activity.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import { accountKey } from "#renderer/workbench/shell/state/account.ts"

interface FileActivityScope {
  id: string | undefined
  owner: string
  serverURL: string
  directory: string
  /** The root of the repository that contains the directory. */
  worktree: string
}

interface ConversationSource {
  read(sessionID: string): Conversation
  history(sessionID: string): SessionFileActivity["history"]
  /** The id of the first reverted message. */
  revertedFrom(sessionID: string): string | undefined
}

/** Announces every change and answers requests until the reactive owner ends. Returns a function that announces again. */
export function announceQuorvelSessionFiles(scope: Accessor<FileActivityScope>, source: ConversationSource) {
  const activity = createMemo(
    (): SessionFileActivity | undefined => {
      const { id, owner, serverURL, directory, worktree } = scope()
      if (!id) return undefined
      const { messages, parts: partsOf } = source.read(id)
      const history = source.history(id)
      const visibleMessages = messagesBeforeRevert(messages, source.revertedFrom(id))
      const parts = visibleMessages.flatMap((message) => partsOf[message.id] ?? [])
      return {
        key: sessionFileKey(owner, serverURL, directory, id),
        history,
        since: history === "complete" ? 0 : (messages[0]?.time.created ?? Infinity),
        written: [
          ...visibleMessages.flatMap((message) => changedFiles(message, { directory, worktree })),
          ...parts.flatMap(writtenSessionFiles)
        ],
        runs: parts.flatMap(sessionRuns)
      }
    },
    undefined,
    { equals: sameJSON }
  )

  const announce = () => sendEvent("quorvel:session-files", untrack(activity))
  createEffect(on(activity, announce))
  listenTo("quorvel:session-files-request", announce)
  return announce
}

/** Returns the latest activity of the session with this key. The key is needed, as closing a page sends no event. */
export function createSessionFileActivity(key: Accessor<string>) {
  const [latest, setLatest] = createSignal<SessionFileActivity>()
  listenTo("quorvel:session-files", (next) => setLatest((known) => next && mergeActivity(known, next)))
  sendEvent("quorvel:session-files-request")
  const activity = createMemo(() => (latest()?.key === key() ? latest() : undefined))
  return activity
}

/** Wraps a session's page, and reports what the session does to files. */
export function SessionFilesProvider(props: ParentProps) {
  const { state } = useShell()
  const sdk = useSDK()
  const sync = useSync()
  const data = useData()
  const announce = announceQuorvelSessionFiles(
    () => ({
      id: data.sessionID,
      owner: accountKey(state),
      serverURL: sdk().url,
      directory: sdk().directory,
      worktree: sync().data.path.worktree
    }),
    {
      read: (id) => readConversation(data.store, id),
      history: (id) => (!data.store.message[id] ? "loading" : sync().session.history.more(id) ? "partial" : "complete"),
      revertedFrom: (id) => sync().session.get(id)?.revert?.messageID
    }
  )
  // An undo hides its messages at once, but has restored the files only when the server sends this event.
  createEffect(() => sdk().event.on("session.diff", announce))
  return <>{props.children}</>
}
