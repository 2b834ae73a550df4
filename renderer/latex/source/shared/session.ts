// The shared text of one file, and its synchronisation with the server.

import { batch, createComputed, createRoot, createSignal, onCleanup, untrack } from "solid-js"
import { Doc, encodeStateVector, type Text } from "yjs"
import { smallestChange } from "#common/latex/change.ts"
import { SHARED_TEXT } from "#common/latex/collaboration.ts"
import { createRefCountMap } from "#renderer/kit/ref-count.ts"
import { type Admission, connectDocument } from "#renderer/latex/source/shared/connection.ts"
import { EDIT_ORIGIN } from "#renderer/latex/source/shared/origin.ts"
import { changesSince, mergeChanges, type PageChanges } from "#renderer/latex/source/shared/page-changes.ts"
import { createReceipts, readAcknowledgement } from "#renderer/latex/source/shared/receipts.ts"

export type SessionStatus = "connecting" | "connected" | "synced" | "disconnected" | "error"
export type LatexCollaborationSession = ReturnType<typeof createLatexCollaborationSession>

interface Problem {
  kind: "refused" | "notStored"
  /** The server's message. May be empty. */
  reason: string
}

export const SYNC_TIMEOUT_MS = 10_000

/** Keeps the file's session for the reactive owner. Tabs share it, because a socket can open a document only once. */
export const acquireSession = (admission: Admission) => acquireRoot(admission).session

const acquireRoot = createRefCountMap(
  (admission: Admission) => createRoot((end) => ({ session: createLatexCollaborationSession(admission), end })),
  (_key: string, { end }) => end(),
  ({ ticket }) => JSON.stringify([ticket.url, ticket.userID, ticket.fileID])
)

/** The session ends with the reactive owner. */
function createLatexCollaborationSession(admission: Admission) {
  if (!URL.canParse(admission.ticket.url)) throw new Error("Invalid LaTeX collaboration URL")
  const document = new Doc({ gc: false })
  const text = document.getText(SHARED_TEXT)
  const receipts = createReceipts()
  const [content, setContent] = createSignal("")
  const [status, setStatus] = createSignal<SessionStatus>("connecting")
  const [hasSynced, setHasSynced] = createSignal(false)
  const [problem, setProblem] = createSignal<Problem>()
  const [hasEnded, setHasEnded] = createSignal(false)
  const isInSync = () => status() === "synced" && !hasEnded()
  /** The state vector of the first synchronisation. */
  let loaded: Uint8Array | undefined

  text.observe((_event, transaction) =>
    batch(() => {
      const currentText = setContent(text.toJSON())
      untrack(() => (transaction.local ? receipts.edited(currentText) : receipts.received(currentText)))
    })
  )

  onCleanup(() => {
    setHasEnded(true)
    document.destroy()
  })

  connectDocument(document, admission, {
    onStatus: setStatus,
    onSynced: () =>
      batch(() => {
        loaded ??= encodeStateVector(document)
        setStatus("synced")
        setHasSynced(true)
        if (problem()?.kind === "refused") setProblem(undefined)
      }),
    onRefused: (reason) =>
      batch(() => {
        setStatus("error")
        setProblem({ kind: "refused", reason })
      }),
    onMessage(payload) {
      const acknowledgement = readAcknowledgement(payload)
      if (!acknowledgement) return
      batch(() => {
        setProblem(acknowledgement.ok ? undefined : { kind: "notStored", reason: acknowledgement.error })
        if (acknowledgement.ok) receipts.stored(acknowledgement.content_hash)
        else receipts.notStored(content())
      })
    }
  })

  /** Waits until `isDone`. The time limit restarts whenever `progress` changes. */
  function waitUntil(isDone: () => boolean, limitMs: number, progress?: () => unknown) {
    const { promise, resolve } = Promise.withResolvers<boolean>()
    createRoot((end) => {
      void promise.then(end)
      createComputed(() => {
        if (isDone()) resolve(true)
        else if (hasEnded() || status() === "error") resolve(false)
      })
      createComputed(() => {
        progress?.()
        const timer = setTimeout(resolve, limitMs, false)
        onCleanup(() => clearTimeout(timer))
      })
    }, null)
    return promise
  }

  return {
    text,
    content,
    status,
    problem,
    /** Until the first synchronisation the text is empty. Text inserted before would be added to the file's text. */
    hasSynced,
    /** Whether everything typed on this page is stored. */
    isSaved: receipts.isSaved,
    /** Changes whenever the server stores a new text. */
    storedHash: receipts.storedHash,
    lastStoredHash: receipts.lastStoredHash,

    /** Works offline too: the next synchronisation merges the change. */
    replace(next: string) {
      if (hasSynced() && !hasEnded()) document.transact(() => editText(text, next), EDIT_ORIGIN)
    },

    pageChanges: () => loaded && changesSince(document, loaded),

    /** Adds what an earlier page may not have stored. Returns false if that can't be merged with this text. */
    resume(changes: PageChanges) {
      const before = text.toJSON()
      if (!mergeChanges(document, changes)) return false
      const merged = text.toJSON()
      if (merged !== before) receipts.edited(merged)
      return true
    },

    waitForSync: (limitMs = SYNC_TIMEOUT_MS) => waitUntil(isInSync, limitMs),

    /** Doesn't time out while the server keeps storing new texts, because the user is still typing then. */
    waitForPersistence(limitMs = SYNC_TIMEOUT_MS) {
      void receipts.checkHash()
      return waitUntil(receipts.isSaved, limitMs, receipts.storedHash)
    }
  }
}

function editText(text: Text, next: string) {
  const change = smallestChange(text.toJSON(), next)
  if (!change) return
  text.delete(change.from, change.to - change.from)
  text.insert(change.from, change.insert)
}
