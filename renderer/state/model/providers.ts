import { useParams } from "@solidjs/router"
import { type Accessor, createMemo } from "solid-js"
import { decodeSegment } from "#renderer/state/route/address.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"

/** In the order in which they are offered. */
export const popularProviders: readonly string[] = [
  "deepseek",
  "alibaba-cn",
  "moonshotai-cn",
  "zhipuai",
  "siliconflow-cn",
  "openrouter",
  "openai"
]

/** The providers of a directory (the routed one unless given), or of the server until that directory's are loaded. */
export function useProviders(directory?: Accessor<string | undefined>) {
  const sync = useServerSync()
  const params = directory ? undefined : useParams<{ dir?: string }>()
  const store = createMemo(() => {
    const path = directory ? directory() : decodeSegment(params?.dir)
    return path ? sync().child(path)[0] : undefined
  })
  const catalog = createMemo(() => {
    const own = store()
    return own?.provider_ready ? own.provider : sync().data.provider
  })

  const among = (ids: readonly string[]) => [...catalog().all.values()].filter(({ id }) => ids.includes(id))
  const connected = createMemo(() => among(catalog().connected))

  return {
    all: () => catalog().all,
    default: () => catalog().default,
    defaultModel: () => catalog().defaultModel,
    popular: () => among(popularProviders),
    connected,
    /** As pairs of id and provider. The agent service's own counts only when it has a model that costs something. */
    paid: () =>
      connected()
        .filter(({ id, models }) => Object.values(models).some(({ cost }) => cost.input) || id !== "kestrune")
        .map((provider) => [provider.id, provider] as const)
  }
}

export const isFreeKestruneModel = (providerID: string, cost: { input: number } | undefined) =>
  providerID === "kestrune" && !cost?.input
