// Everything that the pages need to talk to one server: its clients, and its live events.

import { batch, onCleanup } from "solid-js"
import { createSdkForServer } from "#common/client/client.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import { createApiForServer, createCompatibleApi } from "#renderer/sync/server/api/compatible.ts"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"
import { createEmitter } from "#renderer/sync/server/event/emitter.ts"
import type { QueuedEvent, ServerEvent } from "#renderer/sync/server/event/event.ts"
import { createLink } from "#renderer/sync/server/event/link.ts"
import { createEventQueue } from "#renderer/sync/server/event/queue.ts"
import { subscribe } from "#renderer/sync/server/event/subscription.ts"
import { createLastSentModel } from "#renderer/sync/server/last-sent-model.ts"
import { createProtocolDetection } from "#renderer/sync/server/protocol.ts"
import { createWorktrees } from "#renderer/sync/server/worktrees.ts"

export type ServerSDK = ReturnType<typeof createServerSdkContext>

/** Lives as long as the reactive owner. */
export function createServerSdkContext(server: ServerConnection, scope: ServerScope) {
  const platform = usePlatform()
  const http = { ...server.http }
  const lifetime = new AbortController()
  const { signal } = lifetime
  onCleanup(() => lifetime.abort())

  const link = createLink(http.url, platform.fetch, signal)
  const { fetch } = link
  const detection = createProtocolDetection(http, platform.fetch, signal)
  const createClient = <const Throws extends boolean = false>(options: { directory?: string; throwOnError?: Throws }) =>
    createSdkForServer<Throws>({ ...options, server: http, fetch })
  const legacy = (directory?: string) => createClient({ throwOnError: true, ...(directory && { directory }) })
  const currentApi = createApiForServer({ server: http, fetch })
  const createApi = (directory?: string) =>
    createCompatibleApi({ protocol: detection.require, current: currentApi, legacy, directory })

  const event = createEmitter<Record<string, ServerEvent>>()
  const lastSentModel = createLastSentModel(scope, platform)
  event.listen(({ details }) => lastSentModel.observe(details))
  const client = legacy()
  const worktrees = createWorktrees(event, async (directory) => (await client.worktree.list({ directory })).data)

  const deliver = (events: readonly QueuedEvent[]) =>
    batch(() => {
      for (const { directory, payload } of events) if (!signal.aborted) event.emit(directory, payload)
    })
  const onEvent = createEventQueue(deliver, signal)
  const fetchEvents = platform.fetchEvents ?? platform.fetch
  void detection.settled.then((protocol) =>
    subscribe({ server: http, fetch: fetchEvents, protocol, link, onEvent, signal })
  )

  return {
    scope,
    server,
    url: http.url,
    /** Stays pending until the server has answered once, and never rejects. */
    protocol: detection.settled,
    /** The same as a signal; nothing until then. */
    protocolKind: detection.kind,
    /** Of the event stream. While it is "lost" the stores lag, and they are read again when it is "open". */
    streamStatus: link.status,
    /** Tries to reach the server now, in place of after the present wait. */
    retryNow() {
      void detection.detect()
      link.retryNow()
    },
    fetch,
    /** The first-generation client. Its calls reject when they fail. */
    client,
    createClient,
    /** For either generation. */
    api: createApi(),
    /** The same, for the calls of one directory. */
    createApi,
    /** Only after `protocol` has said "v2". */
    currentApi,
    /** By the directory as the server writes it, or "global". */
    event,
    lastSentModel,
    worktrees
  }
}
