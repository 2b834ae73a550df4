// Sends events to clients as server-sent events. A slow client doesn't delay others, nor the publisher of an event.

import { Readable } from "node:stream"
import { Effect } from "effect"
import { HttpServerResponse } from "effect/http"
import { generateID } from "#common/identifier.ts"
import { Event, type EventData, type GlobalEvent } from "#common/records/event.ts"
import { isLargeFile, toBriefPart } from "#server/history/message/brief-part.ts"
import { ServerStopping } from "#server/http/route.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"

const heartbeatMs = 10_000
/** A client is disconnected if more than this is unread and it has stopped reading. */
const maxStalledBytes = 16 * 1024 * 1024
/**
 * Large events, such as one with a PDF, are sent in pieces of this size, so that the client's progress can be measured.
 */
const pieceBytes = 256 * 1024

export const eventStreamHeaders = {
  "content-type": "text/event-stream",
  // A browser may otherwise write the stream to its disk cache.
  "cache-control": "no-cache, no-store, no-transform",
  "x-accel-buffering": "no",
  "x-content-type-options": "nosniff"
}

interface Place {
  readonly directory: string
  readonly workspaceID: string | undefined
}

interface StreamOptions {
  readonly place?: Place
  /** Omits synchronization events and the content of large attachments. */
  readonly isBrief?: boolean
}

/**
 * Opens a stream of all events, or of the events of one folder until that is closed. It also ends when the client
 * disconnects or the server stops.
 */
export const openStream = (options: StreamOptions) => Effect.uninterruptible(open(options))

const open = Effect.fnUntraced(function* ({ place, isBrief = false }: StreamOptions) {
  const directory = place?.directory
  const stopping = yield* ServerStopping
  const stream = new Readable({ read: () => {} })

  let sentBytes = 0
  /** The number of bytes that the client had read at the last heartbeat, if it was far behind. */
  let stalledAt: number | undefined

  const send = (item: object) => {
    const bytes = encodeFrame(item)
    for (let at = 0; at < bytes.length; at += pieceBytes) stream.push(bytes.subarray(at, at + pieceBytes))
    sentBytes += bytes.length
  }
  const forward = (event: GlobalEvent) => {
    if (isBrief && event.payload.type === "sync") return
    if (directory === undefined) return send(isBrief ? withoutAttachmentContent(event) : event)
    if (event.directory !== directory || event.payload.type === "sync") return
    if (event.workspace !== undefined && event.workspace !== place?.workspaceID) return
    send(event.payload)
    if (event.payload.type === Event.InstanceDisposed.type) end()
  }
  const sendSignal = ({ type }: { readonly type: string }) =>
    forward({ ...(directory && { directory }), payload: { id: generateID("event"), type, properties: {} } })
  const heartbeat = setInterval(() => {
    const readBytes = sentBytes - stream.readableLength
    // The client will reconnect, and then reloads its state.
    if (readBytes === stalledAt) return void stream.destroy(new Error("the client has stopped reading"))
    stalledAt = stream.readableLength > maxStalledBytes ? readBytes : undefined
    sendSignal(Event.ServerHeartbeat)
  }, heartbeatMs)

  const stopListening = () => {
    clearInterval(heartbeat)
    GlobalBus.off(forward)
  }
  const end = () => {
    stopListening()
    stream.push(null)
  }

  GlobalBus.on(forward)
  sendSignal(Event.ServerConnected)

  // The stream isn't bound to the request's fiber: a request from inside the process ends earlier.
  const name = directory === undefined ? "global event" : "event"
  const run = Effect.runForkWith(yield* Effect.context())
  const endWithServer = run(Effect.andThen(stopping.await, Effect.sync(end)))
  stream
    .on("error", (error) => run(Effect.logDebug(`${name} failed`, { error })))
    .once("close", () => {
      stopListening()
      endWithServer.interruptUnsafe()
      run(Effect.logInfo(`${name} disconnected`, { unreadBytes: stream.readableLength }))
    })
  yield* Effect.logInfo(`${name} connected`)
  return HttpServerResponse.raw(stream, { headers: eventStreamHeaders })
})

/** Removes the content of large attachments. Clients that need it request the message. */
function withoutAttachmentContent(event: GlobalEvent): GlobalEvent {
  const { payload } = event
  if (payload.type !== Event.PartUpdated.type || !("properties" in payload)) return event
  const properties = payload.properties as EventData<typeof Event.PartUpdated>
  const { part } = properties
  const isContentOmitted = part.type === "file" && part.source === undefined && isLargeFile(part)
  const briefPart = isContentOmitted ? { ...part, url: "" } : toBriefPart(part)
  if (briefPart === part) return event
  return { ...event, payload: { ...payload, properties: { ...properties, part: briefPart } } }
}

const frames = new WeakMap<object, Buffer>()

/** Encodes each event once for all clients. */
function encodeFrame(item: object) {
  const cachedFrame = frames.get(item)
  if (cachedFrame !== undefined) return cachedFrame
  const encoded = Buffer.from(`data: ${JSON.stringify(item)}\n\n`)
  frames.set(item, encoded)
  return encoded
}
