// The agents of the scripted cloud. A test sends their answers piece by piece.

import { randomUUID } from "node:crypto"
import type { Cloud } from "#test/cloud/cloud.ts"

type AgentPath = "/agent/react" | "/agent/os-search/react" | "/agent/scholar-roundtable/stream" | PaperPath
type PaperPath = "/writing/papers/search_external"

export const event = (name: string, data: unknown) => `event: ${name}\ndata: ${JSON.stringify(data)}\n\n`

/** Answers the next requests to one agent, and creates the conversations that they belong to. */
export function serveAgent(cloud: Cloud, path: AgentPath) {
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>()
  const writer = writable.getWriter()
  const conversationID = randomUUID()
  cloud.answer("POST", "/rest/v1/conversations", () => [{ id: conversationID }])
  cloud.answer("POST", path, () => new Response(readable, { headers: { "content-type": "text/event-stream" } }))
  return {
    conversationID,
    /** Resolves when the piece has been sent. */
    send: (piece: string | Uint8Array) => writer.write(Buffer.from(piece)),
    end: () => writer.close(),
    /** Breaks the connection. */
    drop: () => writer.abort(new Error("The test breaks the connection"))
  }
}
