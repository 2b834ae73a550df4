// The service graph: every service names the ones it stands on, and the roof compiles them into one layer.

import { Context, Layer } from "effect"

export interface LayerNode<out Provides = unknown> {
  readonly name: string
  readonly dependencies: ReadonlyArray<LayerNode>
  /** A group has none and stands for its members; an unbound node waits for a replacement. */
  readonly implementation: Layer.Layer<never, unknown, any> | "group" | "unbound"
  /** Only the type is of use. */
  readonly provides?: Provides
}

type ProvidedBy<Nodes extends ReadonlyArray<LayerNode>> = {
  readonly [Index in keyof Nodes]: Nodes[Index] extends LayerNode<infer Provides> ? Provides : never
}[number]

const make = <Id, Shape, E, const Dependencies extends ReadonlyArray<LayerNode> = readonly []>(node: {
  readonly service: Context.Service<Id, Shape>
  readonly layer: Layer.Layer<Id, E, ProvidedBy<Dependencies>>
  readonly dependencies?: Dependencies
}): LayerNode<Id> => ({
  name: node.service.key,
  dependencies: node.dependencies ?? [],
  implementation: node.layer
})

/** A service that a room needs from above; `compile` must be given a replacement for it. */
const unbound = <Id, Shape>(service: Context.Service<Id, Shape>): LayerNode<Id> => ({
  name: service.key,
  dependencies: [],
  implementation: "unbound"
})

const group = <const Members extends ReadonlyArray<LayerNode>>(members: Members): LayerNode<ProvidedBy<Members>> => ({
  name: "group",
  dependencies: members,
  implementation: "group"
})

export type Replacement = readonly [source: LayerNode, replacement: LayerNode]

/**
 * One layer that builds every service of the tree, each once. The members of a group are built in their order, and a
 * later one sees the services of all before it.
 */
const compile = <Provides>(
  root: LayerNode<Provides>,
  replacements: ReadonlyArray<Replacement> = []
): Layer.Layer<Provides, unknown> => {
  const replaced = new Map<string, LayerNode>()
  for (const [source, replacement] of replacements) {
    if (source.name !== replacement.name) throw new Error(`Cannot replace ${source.name} with ${replacement.name}`)
    replaced.set(source.name, replacement)
  }

  const built = new Map<LayerNode, Layer.Layer<never, unknown, any>>()
  const open: Array<LayerNode> = []

  const build = (node: LayerNode): Layer.Layer<never, unknown, any> => {
    const target = replaced.get(node.name) ?? node
    const known = built.get(target)
    if (known !== undefined) return known
    if (open.includes(target)) {
      const names = [...open.slice(open.indexOf(target)), target].map(({ name }) => name)
      throw new Error(`Cycle detected in layer tree: ${names.join(" -> ")}`)
    }
    if (typeof target.implementation === "string") throw new Error(`Unbound layer node: ${target.name}`)
    open.push(target)
    const [first, ...others] = target.dependencies.flatMap(members).map(build)
    const layer = first === undefined ? target.implementation : Layer.provide(target.implementation, [first, ...others])
    open.pop()
    built.set(target, layer)
    return layer
  }

  const all = members(root)
    .map(build)
    .reduce((above, layer) => Layer.provideMerge(layer, above), Layer.empty as Layer.Layer<never, unknown, any>)
  return all as unknown as Layer.Layer<Provides, unknown>
}

const members = (node: LayerNode): ReadonlyArray<LayerNode> =>
  node.implementation === "group" ? node.dependencies.flatMap(members) : [node]

export const LayerNode = { make, unbound, group, compile }
