// A real client of the collaboration server for LaTeX files.

import { createHash } from "node:crypto"
import { HocuspocusProvider, HocuspocusProviderWebsocket } from "@hocuspocus/provider"
import { onTestFinished, vi } from "vitest"
import { Doc } from "yjs"
import { isRecord, parseJson } from "#common/json.ts"

/**
 * Opens a Yjs document over a Hocuspocus connection and lets a test wait for the server's
 * reactions. Edits to `shared` go out through the provider, and the persistence messages that come
 * back collect in `acknowledgements`. `saved` and `failure` poll the newest of these, while
 * `delivered` looks only at the provider's unsynced changes.
 */
const PATIENCE = { timeout: 20_000, interval: 10 }

export function openEditor({ socketURL, token }: { socketURL: string; token: string }, fileID: string) {
  const document = new Doc({ gc: false })
  const shared = document.getText("codemirror")
  const acknowledgements: Record<string, unknown>[] = []
  const refusal = Promise.withResolvers<string>()
  const socket = new HocuspocusProviderWebsocket({ url: socketURL, delay: 50, minDelay: 50, maxDelay: 200 })
  const provider = new HocuspocusProvider({
    websocketProvider: socket,
    name: `lambrek:latex-file:${fileID}`,
    document,
    token,
    onAuthenticationFailed: ({ reason }) => refusal.resolve(reason),
    onStateless({ payload }) {
      const message = parseJson(payload)
      // Other stateless messages are dropped, so the last entry is the newest report on storage,
      // be it a success or an error.
      if (isRecord(message) && message["type"] === "lambrek:persistence") acknowledgements.push(message)
    }
  })
  // A provider that is given its socket doesn't attach itself to it.
  provider.attach()

  function close() {
    // The provider doesn't own the socket passed to it, so both must be destroyed.
    provider.destroy()
    socket.destroy()
  }
  onTestFinished(close)

  const text = () => shared.toString()
  // Compares hashes of the whole text, so another edit makes this false until a matching
  // acknowledgement arrives.
  const isSaved = () =>
    provider.isSynced && acknowledgements.at(-1)?.["content_hash"] === createHash("sha256").update(text()).digest("hex")

  return {
    shared,
    text,
    acknowledgements,
    refusal: refusal.promise,
    close,
    /** Resolves when the server has received the last change, stored or not. */
    delivered: () => vi.waitUntil(() => !provider.hasUnsyncedChanges, { ...PATIENCE, interval: 1 }),
    /** Resolves when the server has acknowledged exactly the text that this editor shows. */
    saved: () => vi.waitUntil(isSaved, PATIENCE),
    failure: () => vi.waitUntil(() => acknowledgements.at(-1)?.["error"], PATIENCE)
  }
}
