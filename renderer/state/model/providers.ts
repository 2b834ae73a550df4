import { useParams } from "@solidjs/router"
import { type Accessor, createMemo } from "solid-js"
import { decodeSegment } from "#renderer/state/route/address.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"

/**
 * Returns the providers of a directory, by default the one in the address. Until they are loaded, those of the server.
 */
export function useProviders(directory?: Accessor<string | undefined>) {
  const sync = useServerSync()
  const params = directory ? undefined : useParams<{ dir?: string }>()
  const store = createMemo(() => {
    const path = directory ? directory() : decodeSegment(params?.dir)
    return path ? sync().child(path)[0] : undefined
  })
  const catalog = createMemo(() => {
    const directoryData = store()
    return directoryData?.provider_ready ? directoryData.provider : sync().data.provider
  })

  const findProviders = (ids: readonly string[]) => [...catalog().all.values()].filter(({ id }) => ids.includes(id))
  const connected = createMemo(() => findProviders(catalog().connected))

  return {
    all: () => catalog().all,
    default: () => catalog().default,
    defaultModel: () => catalog().defaultModel,
    connected,
    /** Pairs of id and provider. The agent service's own provider is included only if it has a paid model. */
    paid: () =>
      connected()
        .filter(({ id, models }) => Object.values(models).some(({ cost }) => cost.input) || id !== "kestrune")
        .map((provider) => [provider.id, provider] as const)
  }
}

export const isFreeKestruneModel = (providerID: string, cost: { input: number } | undefined) =>
  providerID === "kestrune" && !cost?.input
