// The files panel stands outside the server's contexts, so the session page tells it through window events.

import { type Accessor, createEffect, createMemo, createSignal, mapArray, on, untrack } from "solid-js"
import { sameJSON } from "#common/json.ts"
import type { Message, Part } from "#common/message.ts"
import type { SessionFileActivity } from "#renderer/platform/event/session.ts"
import { listenTo, sendEvent } from "#renderer/platform/event/window.ts"
import { mergeActivity, sessionFileKey, sessionRuns, writtenSessionFiles } from "./activity.ts"

interface FileActivityScope {
  id: string | undefined
  owner: string
  serverURL: string
  directory: string
}

interface ConversationSource {
  messages(sessionID: string): readonly Message[] | undefined
  parts(messageID: string): readonly Part[] | undefined
  hasOlder(sessionID: string): boolean
}

/** Announces every change and answers requests, for as long as its owner lives. */
export function announceQuorvelSessionFiles(scope: Accessor<FileActivityScope>, source: ConversationSource) {
  const messages = createMemo(() => {
    const { id } = scope()
    return id ? source.messages(id) : undefined
  })
  // One memo a message, so that a step of the running turn does not walk through the whole conversation.
  const steps = mapArray(messages, (message) => {
    const step = createMemo(
      () => {
        const parts = (message.role === "assistant" && source.parts(message.id)) || []
        return { written: parts.flatMap(writtenSessionFiles), runs: parts.flatMap(sessionRuns) }
      },
      undefined,
      { equals: sameJSON }
    )
    return step
  })
  const activity = createMemo(
    (): SessionFileActivity | undefined => {
      const { id, owner, serverURL, directory } = scope()
      if (!id) return undefined
      const all = steps().map((step) => step())
      return {
        key: sessionFileKey(owner, serverURL, directory, id),
        history: !messages() ? "loading" : source.hasOlder(id) ? "partial" : "complete",
        written: all.flatMap(({ written }) => written),
        runs: all.flatMap(({ runs }) => runs)
      }
    },
    undefined,
    { equals: sameJSON }
  )

  const announce = () => sendEvent("quorvel:session-files", untrack(activity))
  createEffect(on(activity, announce))
  listenTo("quorvel:session-files-request", announce)
}

/** What has been announced about the session with this key. A page that closes takes nothing back, hence the key. */
export function createSessionFileActivity(key: Accessor<string>) {
  const [latest, setLatest] = createSignal<SessionFileActivity>()
  listenTo("quorvel:session-files", (next) => setLatest((known) => next && mergeActivity(known, next)))
  sendEvent("quorvel:session-files-request")
  const activity = createMemo(() => (latest()?.key === key() ? latest() : undefined))
  return activity
}
