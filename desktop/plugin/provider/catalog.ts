// Provides the gateway's models to projects that are being opened. A project asks only once, so it has to wait for the
// answer.

import { readFile } from "node:fs/promises"
import { join } from "node:path"
import { parseJson, recordOf } from "#common/json.ts"
import { recordsOf } from "#desktop/cloud/answer.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { withinDeadline } from "#desktop/cloud/deadline.ts"
import { catalogRows, type GatewayModel, modelsOf } from "#desktop/cloud/gateway/models.ts"
import { writePrivateJson } from "#desktop/cloud/private-file.ts"
import { locked } from "#desktop/cloud/session/saved.ts"

/** The time for which a catalogue is reused, because several projects are often opened at once. */
const MAX_AGE_MS = 60_000
/** The time limits for the gateway's answer, with and without a saved catalogue. */
const TIMEOUT_MS = { withSaved: 1_000, without: 5_000 }

/**
 * The last catalogue is saved on disk. Otherwise, a start without a network would offer no models until the next start.
 */
export function createCatalog(client: QuorvelClient, gateway: string) {
  const file = join(client.config.directory, "model-catalog.json")
  let cache: { owner: string; startedAt: number; models: Promise<GatewayModel[]> } | undefined

  function cachedModels(owner: string) {
    if (cache?.owner === owner && Date.now() - cache.startedAt < MAX_AGE_MS) return cache.models
    const models = readAndSave(owner)
    cache = { owner, startedAt: Date.now(), models }
    models.catch(() => (cache = undefined))
    return models
  }

  async function readAndSave(owner: string) {
    const rows = await catalogRows(client, gateway)
    await locked(client, () => writePrivateJson(file, { owner, rows })).catch((error: unknown) =>
      console.warn(`Could not save the model catalogue: ${error}`)
    )
    return modelsOf(rows)
  }

  async function readSaved(owner: string) {
    const saved = recordOf(parseJson(await readFile(file, "utf8").catch(() => "")))
    const models = saved["owner"] === owner ? modelsOf(recordsOf(saved["rows"])) : []
    return models.length > 0 ? models : undefined
  }

  /** Returns undefined if the gateway can't be reached and no catalogue is saved. */
  return async () => {
    const identity = await client.status().catch(() => undefined)
    // Signing in restarts the server, so the list will be read again.
    if (!identity) return []
    const owner = JSON.stringify([gateway, identity.backend, identity.userID])
    const savedModels = await readSaved(owner)
    const timeoutMs = savedModels ? TIMEOUT_MS.withSaved : TIMEOUT_MS.without
    return withinDeadline(cachedModels(owner), AbortSignal.timeout(timeoutMs)).catch((error: unknown) => {
      console.warn(`Could not read the model catalogue: ${error}`)
      return savedModels
    })
  }
}
