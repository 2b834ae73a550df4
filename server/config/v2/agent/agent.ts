// The agents of a location. Plugins enter them, those of the server itself first.

import { Context, Effect, Layer } from "effect"
import { AgentInfoV2 } from "#common/v2/agent.ts"
import { defaultAgent } from "#server/config/agent/default.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { type RecordDraft, recordDraft } from "#server/runtime/registry/records.ts"
import { type Registry, State } from "#server/runtime/registry/state.ts"

export interface AgentDraft extends RecordDraft<AgentInfoV2> {
  /** Which agent answers when nobody chose one; without an identifier, the rule decides again. */
  readonly default: (id?: string) => void
}

export class AgentV2 extends Context.Service<
  AgentV2,
  Registry<AgentDraft> & {
    readonly get: (id: string) => Effect.Effect<AgentInfoV2 | undefined>
    readonly all: () => Effect.Effect<readonly AgentInfoV2[]>
    readonly default: () => Effect.Effect<AgentInfoV2 | undefined>
    /** The agent that was asked for, whatever it is; without an identifier, the default one. */
    readonly resolve: (id?: string) => Effect.Effect<AgentInfoV2 | undefined>
    /** Likewise, and what to call an agent that there is not. */
    readonly select: (id?: string) => Effect.Effect<{ readonly id: string; readonly info: AgentInfoV2 | undefined }>
  }
>()("@kestrune/v2/Agent") {
  static readonly layer = Layer.sync(AgentV2, make)
  static readonly node = LayerNode.makeLocationNode({ service: AgentV2, layer: AgentV2.layer })
}

interface Agents {
  readonly agents: Map<string, AgentInfoV2>
  configured?: string | undefined
}

const emptyAgent = (id: string): AgentInfoV2 => ({
  id,
  mode: "all",
  request: { headers: {}, body: {} },
  permissions: []
})

function make() {
  const { get, transform, reload } = State.create({
    initial: (): Agents => ({ agents: new Map() }),
    draft: (value): AgentDraft => ({
      ...recordDraft(value.agents, AgentInfoV2, "id", emptyAgent),
      default: (id) => void (value.configured = id)
    })
  })

  const usual = () => defaultAgent([...get().agents.values()], get().configured)
  const known = (id: string) => get().agents.get(id)
  const resolve = (id?: string) => (id === undefined ? usual() : known(id))

  return AgentV2.of({
    transform,
    reload,
    get: (id) => Effect.sync(() => known(id)),
    all: () => Effect.sync(() => [...get().agents.values()]),
    default: () => Effect.sync(usual),
    resolve: (id) => Effect.sync(() => resolve(id)),
    select: (id) =>
      Effect.sync(() => {
        const info = resolve(id)
        return { id: id ?? info?.id ?? "build", info }
      })
  })
}
