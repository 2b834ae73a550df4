// The live prices of the built-in provider's plans. Promotional prices are valid only for a limited time.

import { createMemo, createSignal, onCleanup } from "solid-js"
import type { PriceRow } from "#common/cloud/price.ts"
import { isRecord } from "#common/json.ts"
import type { ProviderModel } from "#common/records/provider.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

type Feed = ReturnType<typeof watch>

const REFRESH_MS = 15_000
const MIN_REFRESH_MS = 100
/** A longer timeout would fire immediately. */
const MAX_TIMER_MS = 2_147_483_647

const feeds = new Map<ServerSDK, { feed: Feed; subscribers: number }>()

/** All views of a server's prices share one feed, which stops with the last of them. */
export function useQuorvelModelPrices() {
  const sdk = useServerSDK()
  const { modelPrices } = usePlatform()
  const feed = createMemo(() => {
    const server = sdk()
    const load = modelPrices && ServerConnection.builtin(server.server) ? modelPrices : () => remotePrices(server)
    const entry = feeds.get(server) ?? { feed: watch(async () => priceRows(await load())), subscribers: 0 }
    feeds.set(server, entry)
    entry.subscribers++
    onCleanup(() => {
      if (--entry.subscribers > 0) return
      entry.feed.stop()
      feeds.delete(server)
    })
    return entry.feed
  })
  return () => feed().prices()
}

export function watch(load: () => Promise<readonly PriceRow[]>) {
  const [prices, setPrices] = createSignal<readonly PriceRow[]>()
  let newest = 0
  let refreshTimer: number | undefined
  let expiryTimer: number | undefined

  async function refresh() {
    const read = ++newest
    const start = performance.now()
    clearTimeout(refreshTimer)
    const rows = await load().catch((error: unknown) => {
      console.warn("Could not read the model prices", error)
      return []
    })
    if (read !== newest) return
    const remaining = Math.min(...rows.map((row) => row.validForMs ?? Infinity)) - (performance.now() - start)
    clearTimeout(expiryTimer)
    setPrices(remaining > 0 ? rows : [])
    if (remaining > 0 && remaining < Infinity)
      expiryTimer = setTimeout(() => setPrices([]), Math.min(MAX_TIMER_MS, remaining))
    refreshTimer = setTimeout(refresh, Math.max(MIN_REFRESH_MS, Math.min(REFRESH_MS, remaining)))
  }

  function stop() {
    newest++
    clearTimeout(refreshTimer)
    clearTimeout(expiryTimer)
    removeEventListener("focus", refresh)
  }

  addEventListener("focus", refresh)
  void refresh()
  return { prices, stop }
}

/** The server includes the prices only if this header is set. */
async function remotePrices({ client }: ServerSDK) {
  const headers = { "X-Quorvel-Model-Prices": "1" }
  const { data } = await client.provider.list({}, { headers, cache: "no-store", signal: AbortSignal.timeout(15_000) })
  return data.all.find((provider) => provider.id === "quorvel")?.options["quorvelModelPrices"]
}

export const priceRows = (answer: unknown) => (Array.isArray(answer) ? answer.filter(isPriceRow) : [])

function isPriceRow(row: unknown): row is PriceRow {
  if (!isRecord(row)) return false
  const { id, multiplier, list = "", validForMs = 0 } = row
  return [id, multiplier, list].every((text) => typeof text === "string") && Number.isFinite(validForMs)
}

export interface ModelPlan {
  mode: string
  multiplier: string
  list: string | undefined
}

export function modelPlan({ providerID, options }: ProviderModel): ModelPlan | undefined {
  const plan = options["quorvelPlan"]
  if (providerID !== "quorvel" || !isRecord(plan)) return undefined
  const { mode, multiplier, list } = plan
  if (typeof mode !== "string" || typeof multiplier !== "string") return undefined
  return { mode, multiplier, list: typeof list === "string" ? list : undefined }
}

/** Without a live quote, returns the regular price, because a promotion may have ended. */
export function planPrice(plan: ModelPlan, prices: readonly PriceRow[] | undefined) {
  const quote = prices?.find((row) => row.id === plan.mode)
  return { multiplier: quote?.multiplier ?? plan.list ?? plan.multiplier, list: quote?.list }
}
