// Adds the list of reference folders to the system context.

import { Context, Effect, Layer, Schema } from "effect"
import { itemsWithDescription, referenceText } from "#server/config/text/listing.ts"
import { SystemContext } from "#server/config/v2/context/context.ts"
import { ReferenceV2 } from "#server/config/v2/reference/reference.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/**
 * The form in which the list is stored and compared. A different order of the same references also
 * counts as a change.
 */
const Summaries = Schema.Array(Schema.Struct({ name: Schema.String, path: Schema.String, description: Schema.String }))

export class ReferenceGuidance extends Context.Service<
  ReferenceGuidance,
  { readonly load: () => Effect.Effect<SystemContext> }
>()("@kestrune/v2/ReferenceGuidance") {
  static readonly layer = Layer.effect(
    ReferenceGuidance,
    Effect.map(ReferenceV2, (references) =>
      ReferenceGuidance.of({
        // Asks for the references on each call, and the returned source then holds that list as a
        // fixed value.
        load: () => Effect.map(references.list(), (all) => makeGuidance(itemsWithDescription(all)))
      })
    )
  )
  static readonly node = LayerNode.makeLocationNode({
    service: ReferenceGuidance,
    layer: ReferenceGuidance.layer,
    dependencies: [ReferenceV2.node]
  })
}

function makeGuidance(references: typeof Summaries.Type) {
  // No references means no source at all. If an earlier snapshot still has the key, reconciling
  // then sends the stored removal text.
  if (references.length === 0) return SystemContext.empty
  return SystemContext.make({
    key: "core/reference-guidance",
    codec: Summaries,
    load: Effect.succeed(references.map(({ name, path, description }) => ({ name, path, description }))),
    baseline: guidanceText,
    // Ignores the previous list and sends the current one in full, so the reader needn't piece it
    // together from several updates.
    update: (_, current) =>
      `The available project references have changed. This list supersedes the previous reference list.\n${guidanceText(current)}`,
    removed: () => "Project reference guidance is no longer available. Do not use previously listed references."
  })
}

/**
 * A missing text becomes "", which is refused as a baseline but not within the update, where a
 * sentence precedes it.
 */
const guidanceText = (references: typeof Summaries.Type) => referenceText(references) ?? ""
