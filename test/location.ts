// Calls the tools of the second runtime as a model does, in a location of the test's own.

import { Effect, Layer } from "effect"
import type { PermissionRuleset } from "#common/records/permission.ts"
import { SkillV2 } from "#server/config/v2/skill.ts"
import { Database } from "#server/runtime/database/database.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import { PermissionDeclinedError } from "#server/tool/v2/permission/error.ts"
import { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import { type SettledCall, ToolRegistryV2 } from "#server/tool/v2/registry.ts"
import { locationTools } from "#server/tool/v2/tools.ts"

interface Asked {
  readonly action: string
  readonly resources: readonly string[]
}

export interface LocationTools {
  readonly call: (name: string, input: unknown) => Effect.Effect<SettledCall>
  /** The permissions that tools have asked for, all of them granted. */
  readonly asks: Asked[]
}

export interface LocationOptions {
  /** The permissions that the agent is denied. */
  readonly denied?: readonly string[]
  readonly flags?: Partial<RuntimeFlags["Service"]>
  readonly rules?: PermissionRuleset
  /** Called while a permission request waits for the user. */
  readonly meanwhile?: () => void
  /** A folder of skills. */
  readonly skills?: string
}

export function withLocationTools<A, E, R>(
  directory: string,
  work: (tools: LocationTools) => Effect.Effect<A, E, R>,
  { denied = [], flags, rules = [], meanwhile, skills = "/none" }: LocationOptions = {}
) {
  const asks: Asked[] = []
  const permission = Layer.mock(PermissionV2, {
    rules: () => Effect.succeed(rules),
    assert: ({ action, resources }) => {
      if (denied.includes(action)) return new PermissionDeclinedError()
      return Effect.sync(() => {
        asks.push({ action, resources })
        meanwhile?.()
      })
    }
  })
  const services = LayerNode.compile(LayerNode.group([SkillV2.node, ToolRegistryV2.node, locationTools]), [
    [Location.node, Layer.succeed(Location, { directory, project: { id: "p", directory } })],
    [Database.node, Database.at(":memory:")],
    [PermissionV2.node, permission],
    [RuntimeFlags.node, RuntimeFlags.configLayer(flags)]
  ])
  return Effect.gen(function* () {
    yield* (yield* SkillV2).transform((draft) => draft.source({ type: "directory", path: skills }))
    const { settle } = yield* (yield* ToolRegistryV2).materialize()
    const call = (name: string, input: unknown) =>
      Effect.orDie(
        settle({ call: { id: "call_1", name, input }, sessionID: "ses_1", agent: "build", assistantMessageID: "msg_1" })
      )
    return yield* work({ call, asks })
  }).pipe(Effect.scoped, Effect.provide(services))
}
