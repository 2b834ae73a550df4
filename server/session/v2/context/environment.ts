// Tells the model where it works, and what day it is.

import { platform } from "node:os"
import { DateTime, Effect, Layer, Schema } from "effect"
import { SystemContext } from "#server/config/v2/context/context.ts"
import { SystemContextRegistry } from "#server/config/v2/context/registry.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"

/**
 * Provides no service of its own. Building the layer matters only for the registration at its end.
 */
const layer = Layer.effectDiscard(
  Effect.gen(function* () {
    const registry = yield* SystemContextRegistry
    const { directory, project, vcs } = yield* Location
    // Built once, together with the layer, so each load of the environment returns this same text.
    const block = [
      "<env>",
      `  Working directory: ${directory}`,
      `  Workspace root folder: ${project.directory}`,
      `  Is directory a git repo: ${vcs === "git" ? "yes" : "no"}`,
      `  Platform: ${platform()}`,
      "</env>"
    ].join("\n")

    const environment = SystemContext.make({
      key: "core/environment",
      codec: Schema.String,
      load: Effect.succeed(block),
      baseline: (now) => `Here is some useful information about the environment you are running in:\n${now}`,
      // Ignores its first argument and states the whole block again, so the text makes sense
      // without the earlier one.
      update: (_, now) => `The environment you are running in is now:\n${now}`
    })
    const date = SystemContext.make({
      key: "core/date",
      codec: Schema.String,
      load: Effect.map(DateTime.now, (now) => DateTime.toDate(now).toDateString()),
      baseline: (today) => `Today's date: ${today}`,
      update: (_, today) => `Today's date is now: ${today}`
    })
    // Both contexts are spread into one list under a single key, the environment before the date.
    yield* registry.register({ key: "core/builtins", load: Effect.succeed([...environment, ...date]) })
  })
)

export const environmentContext = LayerNode.makeLocationNode({
  name: "system-context-builtins",
  layer,
  dependencies: [Location.node, SystemContextRegistry.node]
})
