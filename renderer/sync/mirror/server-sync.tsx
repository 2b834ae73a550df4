import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { type ServerChoice, useServerBundle } from "#renderer/sync/server/server-choice.ts"

/** `useServerSync` returns an accessor for the data of the given server, or of the active one by default. */
export const { provider: ServerSyncProvider, use: useServerSync } = createSimpleContext({
  name: "ServerSync",
  init(props: ServerChoice) {
    const bundle = useServerBundle(props)
    return () => bundle().sync
  }
})
