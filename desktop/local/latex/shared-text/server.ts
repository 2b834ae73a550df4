// The WebSocket server through which editors share a text. Pages connect directly, so access depends only on the token.

import type { Socket } from "node:net"
import { Server } from "@hocuspocus/server"
import { ACKNOWLEDGEMENT_TYPE, DOCUMENT_PREFIX } from "#common/latex/collaboration.ts"
import { messageText } from "#common/native/message-text.ts"
import { HttpError, storageFailure } from "#desktop/local/http/error.ts"
import type { Texts } from "#desktop/local/latex/shared-text/texts.ts"

const STORE_AFTER_REST_MS = 200
/** The maximum delay while the user types without a pause. */
const STORE_AT_LEAST_EVERY_MS = 1000

export async function listenForEditors(input: {
  port: number
  texts: Texts
  authenticate: (token: string) => string | undefined
}) {
  const { port, texts, authenticate } = input
  const server = new Server({
    port,
    address: "127.0.0.1",
    quiet: true,
    stopOnSignals: false,
    yDocOptions: { gc: false, gcFilter: () => true },
    debounce: STORE_AFTER_REST_MS,
    maxDebounce: STORE_AT_LEAST_EVERY_MS,
    // Sends updates at once, because an acknowledgement must not arrive before its update.
    flushDelay: false,

    onAuthenticate: ({ token, documentName }) =>
      withRefusalReason(() => {
        if (authenticate(token) === undefined) throw new HttpError("unauthorized", messageText("local.textRefused"))
        texts.requireEditable(fileOf(documentName))
      }),
    onLoadDocument: ({ document, documentName }) =>
      withRefusalReason(() =>
        texts.attach(fileOf(documentName), document, (acknowledgement) =>
          document.broadcastStateless(JSON.stringify({ type: ACKNOWLEDGEMENT_TYPE, ...acknowledgement }))
        )
      ),
    // Sends an acknowledgement to a new editor, even if it changes nothing.
    connected: async ({ documentName }) => texts.store(fileOf(documentName)),
    onStoreDocument: async ({ documentName }) => texts.store(fileOf(documentName))
  })

  const sockets = new Set<Socket>()
  server.httpServer.on("connection", (socket) => sockets.add(socket.once("close", () => sockets.delete(socket))))
  await new Promise((resolve, reject) => {
    server.httpServer.once("error", reject)
    server.listen().then(resolve, reject)
  })

  return {
    url: server.webSocketURL,
    /** Destroys the sockets instead of closing them, so that editors reconnect to the next process. */
    async close() {
      for (const socket of sockets) socket.destroy()
      await server.destroy()
    }
  }
}

const fileOf = (documentName: string) =>
  documentName.startsWith(DOCUMENT_PREFIX) ? documentName.slice(DOCUMENT_PREFIX.length) : ""

/** Rethrows errors of a hook with a `reason`, which is what the client gets to see. */
async function withRefusalReason(work: () => void) {
  try {
    work()
  } catch (error) {
    const refusal = error instanceof HttpError ? error : storageFailure(error)
    console.warn("Refused an editor:", refusal?.message ?? error)
    throw { reason: refusal?.message ?? messageText("local.textUnreadable") }
  }
}
