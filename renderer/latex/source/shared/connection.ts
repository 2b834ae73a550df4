// Connects a document to the collaboration server. All documents of a page share one WebSocket.

import { HocuspocusProvider, HocuspocusProviderWebsocket } from "@hocuspocus/provider"
import { onCleanup } from "solid-js"
import type { Doc } from "yjs"
import { DOCUMENT_PREFIX } from "#common/latex/collaboration.ts"
import type { CollaborationTicket } from "#common/latex/records.ts"
import { createRefCountMap } from "#renderer/kit/ref-count.ts"

export interface Admission {
  ticket: CollaborationTicket
  /** Resolves to undefined if no new ticket is available at the moment. */
  renew: () => Promise<CollaborationTicket | undefined>
}

interface Listener {
  onStatus: (status: "connecting" | "connected" | "disconnected") => void
  onSynced: () => void
  onRefused: (reason: string) => void
  onMessage: (payload: string) => void
}

const RECONNECT = { delay: 250, minDelay: 250, maxDelay: 3000 }
const REJOIN_MS = { first: 1000, max: 30_000 }

/** The connection ends with the reactive owner. */
export function connectDocument(document: Doc, { ticket, renew }: Admission, listener: Listener) {
  const socket = acquireSocket(ticket.url)
  let { token } = ticket
  let isTokenUsed = false
  let rejoinTimer: number | undefined
  let rejoinMs = REJOIN_MS.first

  const provider = new Provider({
    websocketProvider: socket,
    name: DOCUMENT_PREFIX + ticket.fileID,
    document,
    // Tokens expire, so each reconnect requests a new one.
    async token() {
      const renewed = isTokenUsed ? await renew() : undefined
      isTokenUsed = true
      if (renewed?.userID === ticket.userID) token = renewed.token
      return token
    },
    onStatus({ status }) {
      // The socket reports "connected" again with its first message.
      if (status !== "connected" || !provider.isSynced) listener.onStatus(status)
    },
    onSynced() {
      rejoinMs = REJOIN_MS.first
      listener.onSynced()
    },
    onAuthenticationFailed({ reason }) {
      listener.onRefused(reason)
      rejoinLater()
    },
    onClose() {
      listener.onStatus("disconnected")
      rejoinLater()
    },
    onStateless: ({ payload }) => listener.onMessage(payload)
  })

  /** The provider reconnects only the socket. A document that was refused or closed on an open socket must rejoin. */
  function rejoinLater() {
    clearTimeout(rejoinTimer)
    rejoinTimer = setTimeout(async () => {
      if (provider.isSynced || socket.status !== "connected") return
      rejoinMs = Math.min(2 * rejoinMs, REJOIN_MS.max)
      await provider.sendToken()
      provider.startSync()
    }, rejoinMs)
  }

  provider.attach()
  onCleanup(() => {
    clearTimeout(rejoinTimer)
    provider.destroy()
  })
}

const acquireSocket = createRefCountMap(
  (url: string) => new HocuspocusProviderWebsocket({ url, ...RECONNECT }),
  (_url, socket) => socket.destroy()
)

class Provider extends HocuspocusProvider {
  /** Skips updates while offline: the next synchronisation includes them, and a queued one could outlive a discard. */
  override documentUpdateHandler(update: Uint8Array, origin: unknown) {
    if (this.isAuthenticated) super.documentUpdateHandler(update, origin)
  }
}
