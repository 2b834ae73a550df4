import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { type ServerChoice, useServerBundle } from "#renderer/sync/server/server-choice.ts"

/** `useServerSync` answers an accessor, which follows the given server or else the active one. */
export const { provider: ServerSyncProvider, use: useServerSync } = createSimpleContext({
  name: "ServerSync",
  init(props: ServerChoice) {
    const bundle = useServerBundle(props)
    return () => bundle().sync
  }
})
