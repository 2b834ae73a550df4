// The user's policy: statements that allow or deny an action on a resource, such as the use of a provider.

import { Context, Effect, Layer } from "effect"
import type { PolicyInfo } from "#common/records/config/config.ts"
import { Wildcard } from "#server/config/permission/wildcard.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

type Verdict = PolicyInfo["effect"]

export class Policy extends Context.Service<
  Policy,
  {
    /** Replaces all statements. */
    readonly load: (statements: readonly PolicyInfo[]) => Effect.Effect<void>
    readonly hasStatements: () => boolean
    /** The last matching statement applies. */
    readonly evaluate: (action: string, resource: string, fallback: Verdict) => Effect.Effect<Verdict>
  }
>()("@kestrune/v2/Policy") {
  static readonly layer = Layer.sync(Policy, make)
  static readonly node = LayerNode.makeLocationNode({ service: Policy, layer: Policy.layer })
}

function make() {
  let statements: readonly PolicyInfo[] = []
  return Policy.of({
    load: (next) => Effect.sync(() => void (statements = next)),
    hasStatements: () => statements.length > 0,
    evaluate: (action, resource, fallback) =>
      Effect.sync(() => {
        const fits = (statement: PolicyInfo) =>
          Wildcard.match(action, statement.action) && Wildcard.match(resource, statement.resource)
        return statements.findLast(fits)?.effect ?? fallback
      })
  })
}
