// The connection of the pages to one server: its clients and its events.

import { batch, onCleanup } from "solid-js"
import { createSdkForServer } from "#common/client/client.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import type { ServerApi } from "#renderer/sync/server/api/api.ts"
import { createCompatibleApi } from "#renderer/sync/server/api/compatible.ts"
import { createSecondClient, type SecondClient } from "#renderer/sync/server/api/second-client.ts"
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

/** The connection closes with the reactive owner. */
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
  const createFirstClient = (directory?: string) =>
    createClient({ throwOnError: true, ...(directory && { directory }) })
  let madeClient: SecondClient | undefined
  const secondClient = () => (madeClient ??= createSecondClient(http, fetch))
  let madeApi: ServerApi | undefined
  async function loadSecondApi() {
    const { createSecondApi } = await import("#renderer/sync/server/api/second-api.ts")
    return (madeApi ??= createSecondApi(secondClient()))
  }
  const createApi = (directory?: string) =>
    createCompatibleApi({ protocol: detection.requireProtocol, createFirstClient, loadSecondApi, directory })

  const event = createEmitter<Record<string, ServerEvent>>()
  const lastSentModel = createLastSentModel(scope, platform)
  event.listen(({ details }) => lastSentModel.observe(details))
  const client = createFirstClient()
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
    /** Pending until the server has responded once. Never rejects. */
    protocol: detection.settled,
    /** A signal with the protocol, undefined until it is known. */
    protocolKind: detection.kind,
    /** The state of the event stream. While it is "lost", events are missed. The stores are reloaded afterwards. */
    streamStatus: link.status,
    /** Skips the delay before the next attempt to connect. */
    retryNow() {
      void detection.detect()
      link.retryNow()
    },
    fetch,
    /** The first-generation client. Failed calls reject. */
    client,
    createClient,
    /** Works with both generations. */
    api: createApi(),
    /** Creates the same API for a directory. */
    createApi,
    /** The second-generation client. Only for a server whose `protocol` is "v2". */
    secondClient,
    /** Events are named after their directory, as the server writes it, or "global". */
    event,
    lastSentModel,
    worktrees
  }
}
