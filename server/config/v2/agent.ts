// The agents of a location, which plugins register. The built-in ones come first.

import { Context, Effect, Layer } from "effect"
import { AgentInfoV2 } from "#common/records/v2/agent.ts"
import { defaultAgent } from "#server/config/agent/default.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { type RecordDraft, recordDraft } from "#server/runtime/registry/records.ts"
import { type Registry, State } from "#server/runtime/registry/state.ts"

export interface AgentDraft extends RecordDraft<AgentInfoV2> {
  /** Sets the default agent. Without an id, the usual rule applies again. */
  readonly default: (id?: string) => void
}

export class AgentV2 extends Context.Service<
  AgentV2,
  Registry<AgentDraft> & {
    readonly get: (id: string) => Effect.Effect<AgentInfoV2 | undefined>
    readonly all: () => Effect.Effect<readonly AgentInfoV2[]>
    readonly default: () => Effect.Effect<AgentInfoV2 | undefined>
    /** Returns the given agent, even if it can't be selected by the user, or the default one if there is no id. */
    readonly resolve: (id?: string) => Effect.Effect<AgentInfoV2 | undefined>
    /** Like `resolve`, but also returns the id of an unknown agent. */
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

  const defaultInfo = () => defaultAgent([...get().agents.values()], get().configured)
  const findAgent = (id: string) => get().agents.get(id)
  const resolve = (id?: string) => (id === undefined ? defaultInfo() : findAgent(id))

  return AgentV2.of({
    transform,
    reload,
    get: (id) => Effect.sync(() => findAgent(id)),
    all: () => Effect.sync(() => [...get().agents.values()]),
    default: () => Effect.sync(defaultInfo),
    resolve: (id) => Effect.sync(() => resolve(id)),
    select: (id) =>
      Effect.sync(() => {
        const info = resolve(id)
        return { id: id ?? info?.id ?? "build", info }
      })
  })
}
