// The websocket over which editors share a file's text. Pages connect to it directly, so its only guard is the token.

import type { Socket } from "node:net"
import { Server } from "@hocuspocus/server"
import { ACKNOWLEDGEMENT_TYPE, DOCUMENT_PREFIX } from "#common/latex/collaboration.ts"
import { HttpError, storageFailure } from "#desktop/local/http/error.ts"
import type { Texts } from "#desktop/local/latex/shared-text/texts.ts"

const STORE_AFTER_REST_MS = 200
/** For a typist who never rests. */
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
    // Updates are not batched, so that none is overtaken by its acknowledgement.
    flushDelay: false,

    onAuthenticate: ({ token, documentName }) =>
      explained(() => {
        if (authenticate(token) === undefined) throw new HttpError("unauthorized", "登录已失效，请重新登录。")
        texts.requireEditable(fileOf(documentName))
      }),
    onLoadDocument: ({ document, documentName }) =>
      explained(() =>
        texts.attach(fileOf(documentName), document, (acknowledgement) =>
          document.broadcastStateless(JSON.stringify({ type: ACKNOWLEDGEMENT_TYPE, ...acknowledgement }))
        )
      ),
    // An editor that changes nothing must also learn that its text is stored.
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
    /** The sockets are cut, so that editors reconnect by themselves to the next process. */
    async close() {
      for (const socket of sockets) socket.destroy()
      await server.destroy()
    }
  }
}

const fileOf = (documentName: string) =>
  documentName.startsWith(DOCUMENT_PREFIX) ? documentName.slice(DOCUMENT_PREFIX.length) : ""

/** An editor is shown the `reason` of what a hook throws, not its message. */
async function explained(work: () => void) {
  try {
    work()
  } catch (error) {
    const refusal = error instanceof HttpError ? error : storageFailure(error)
    console.warn("Refused an editor:", refusal?.message ?? error)
    throw { reason: refusal?.message ?? "无法读取本地数据库。" }
  }
}
