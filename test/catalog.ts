// The model catalogue of the second runtime, with an invented location and a database in memory.

import { Effect, Layer } from "effect"
import { emptyModel, type ModelV2 } from "#common/records/v2/provider.ts"
import { Policy } from "#server/config/location/policy.ts"
import { AISDK } from "#server/provider/v2/aisdk.ts"
import { CatalogV2 } from "#server/provider/v2/catalog.ts"
import { Credential } from "#server/provider/v2/credential.ts"
import { Integration } from "#server/provider/v2/integration.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"

const nodes = [
  AISDK.node,
  CatalogV2.node,
  Credential.node,
  Database.node,
  EventV2.node,
  Integration.node,
  Policy.node
] as const
const place = { directory: "/论文", project: { id: "p", directory: "/论文" } }

/**
 * The location and the database are replaced for the whole group, so no real project folder is
 * needed and nothing is written to a database file. Suspending puts off the compilation until the
 * layer is used.
 */
export const catalogLayer = Layer.suspend(() =>
  LayerNode.compile(LayerNode.group(nodes), [
    [Location.node, Layer.succeed(Location, place)],
    [Database.node, Database.at(":memory:")]
  ])
)

/** Collects the types of all events that are published from now on. */
export const eventTypes = Effect.gen(function* () {
  // The caller gets this very array, and it keeps growing as events arrive. Read it after the
  // action under test, not before.
  const types: string[] = []
  yield* EventV2.use((events) => events.listen(({ type }) => Effect.sync(() => types.push(type))))
  return types
})

/**
 * The given fields win over the empty model's. The merge is shallow: a nested object replaces the
 * default one entirely, so it has to be complete.
 */
export const modelWith = (id: string, fields: Partial<ModelV2> = {}): ModelV2 => ({
  ...emptyModel("lab", id),
  ...fields
})
