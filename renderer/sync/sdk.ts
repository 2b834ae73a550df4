// The clients and events of a server for a single directory.

import { type Accessor, createMemo } from "solid-js"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { createEmitter } from "#renderer/sync/server/event/emitter.ts"
import type { ServerEvent, ServerEventOf } from "#renderer/sync/server/event/event.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

export type DirectorySDK = ReturnType<typeof createDirSdkContext>

export const { provider: SDKProvider, use: useSDK } = createSimpleContext({
  name: "SDK",
  init(props: { directory: string | Accessor<string> }) {
    const server = useServerSDK()
    // The memo passes on only a directory that differs, so an accessor that yields the same path
    // again doesn't rebuild the SDK.
    const directory = createMemo(() => (typeof props.directory === "string" ? props.directory : props.directory()))
    // A change of directory or server creates a new SDK with a new emitter. Listeners on the old
    // emitter don't move over, so they must be registered again.
    const sdk = createMemo(() => createDirSdkContext(directory(), server()))
    // The accessor is returned, not its value, so users must call it where they want to follow
    // changes.
    return sdk
  }
})

/** Receives events until the reactive owner is disposed. */
function createDirSdkContext(directory: string, server: ServerSDK) {
  const { scope, url, protocol, lastSentModel, createClient } = server
  const event = createEmitter<{ [Type in ServerEvent["type"]]: ServerEventOf<Type> }>()
  // The server's emitter is keyed by directory and this one by event type, so listeners here
  // receive only one type from one directory.
  server.event.on(directory, (details) => event.emit(details.type, details))
  return {
    scope,
    url,
    protocol,
    lastSentModel,
    createClient,
    directory,
    client: createClient({ directory, throwOnError: true }),
    api: server.createApi(directory),
    /** Events are named after their type. */
    event
  }
}
