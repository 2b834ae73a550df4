// The service graph: every service names the ones it stands on, and the application compiles them into one layer.

import { type Context, Layer } from "effect"

/**
 * How often a service is built. "location": once for each directory and workspace. The others once in a process; a
 * "global" one knows nothing of directory instances, an "application" one keeps its state for each of them.
 */
type ScopeTag = "global" | "location" | "application"

type AnyLayer = Layer.Layer<never, unknown, any>

export interface LayerNode<out Provides = unknown> {
  readonly name: string
  readonly tag: ScopeTag
  readonly dependencies: readonly LayerNode[]
  /** A group has none and stands for its members; an unbound node waits for a replacement. */
  readonly implementation: AnyLayer | "group" | "unbound"
  /** Only the type is of use. */
  readonly provides?: Provides
}

/** A bare layer keeps the name and the scope of what it replaces. */
export type Replacement = readonly [source: LayerNode, replacement: LayerNode | Layer.Layer<never, unknown>]

type ProvidedBy<Nodes extends readonly LayerNode[]> = {
  readonly [Index in keyof Nodes]: Nodes[Index] extends LayerNode<infer Provides> ? Provides : never
}[number]

/** A node that only does something while it lives has a name in place of a service. */
const maker =
  (tag: ScopeTag) =>
  <Id = never, Shape = never, E = never, const Dependencies extends readonly LayerNode[] = readonly []>(
    node: ({ readonly service: Context.Service<Id, Shape> } | { readonly name: string }) & {
      readonly layer: Layer.Layer<Id, E, ProvidedBy<Dependencies>>
      readonly dependencies?: Dependencies
    }
  ): LayerNode<Id> => ({
    name: "service" in node ? node.service.key : node.name,
    tag,
    dependencies: node.dependencies ?? [],
    implementation: node.layer
  })

/** A service that is needed below where it can be built; `compile` must be given a replacement for it. */
const unbound = <Id, Shape>(service: Context.Service<Id, Shape>, tag: ScopeTag = "application"): LayerNode<Id> => ({
  name: service.key,
  tag,
  dependencies: [],
  implementation: "unbound"
})

const group = <const Members extends readonly LayerNode[]>(members: Members): LayerNode<ProvidedBy<Members>> => ({
  name: "group",
  tag: "application",
  dependencies: members,
  implementation: "group"
})

/**
 * Takes the nodes of some scopes out of a tree, with all that they stand on, so that they can be built elsewhere. Used for
 * several trees, it keeps what they share the same, and `hoisted` has the nodes of all of them so far.
 */
function hoister(tags: readonly ScopeTag[]) {
  const replaced = new Map<string, LayerNode>()
  const done = new Map<LayerNode, LayerNode>()
  const hoisted = new Map<string, LayerNode>()
  return <Provides>(root: LayerNode<Provides>, replacements: readonly Replacement[] = []) => {
    register(replacements, replaced)
    const take = (node: LayerNode, visit: (node: LayerNode) => LayerNode): LayerNode => {
      if (node.implementation === "group" || !tags.includes(node.tag)) {
        return { ...node, dependencies: node.dependencies.map(visit) }
      }
      if (hoisted.has(node.name)) throw new Error(`Tag ${node.tag} has conflicting implementations for ${node.name}`)
      hoisted.set(node.name, node)
      return group([])
    }
    const node = walk(root, replaced, take, done) as LayerNode<Provides>
    return { node, hoisted: group([...hoisted.values()]) }
  }
}

/**
 * One layer that builds every service of the tree, each once. The members of a group are built in their order, and a
 * later one sees the services of all before it.
 */
const compile = <Provides>(root: LayerNode<Provides>, replacements?: readonly Replacement[]) =>
  compiler()(root, replacements)

/**
 * Compiles several trees. What they share is one layer, and so one service where they are built with one memo map. A
 * replacement holds for the later trees too.
 */
function compiler() {
  const replaced = new Map<string, LayerNode>()
  const done = new Map<LayerNode, AnyLayer>()
  return <Provides>(root: LayerNode<Provides>, replacements: readonly Replacement[] = []) => {
    register(replacements, replaced)
    const layer = walk<AnyLayer>(group(members(root)), replaced, toLayer, done)
    return layer as unknown as Layer.Layer<Provides, unknown>
  }
}

function toLayer({ name, implementation, dependencies }: LayerNode, visit: (node: LayerNode) => AnyLayer) {
  if (implementation === "unbound") throw new Error(`Unbound layer node: ${name}`)
  const layers = dependencies.flatMap(members).map(visit)
  if (implementation === "group") return layers.reduce((all, layer) => Layer.provideMerge(layer, all), Layer.empty)
  const [first, ...others] = layers
  return first === undefined ? implementation : Layer.provide(implementation, [first, ...others])
}

export const LayerNode = {
  make: maker("application"),
  makeGlobalNode: maker("global"),
  makeLocationNode: maker("location"),
  unbound,
  group,
  hoister,
  compile,
  compiler
}

/** Visits each node once, depth first, and a replacement in the place of its source. */
function walk<Result>(
  root: LayerNode,
  replaced: ReadonlyMap<string, LayerNode>,
  visitor: (node: LayerNode, visit: (node: LayerNode) => Result) => Result,
  results: Map<LayerNode, Result>
) {
  const open: LayerNode[] = []

  const visit = (node: LayerNode): Result => {
    const target = replaced.get(node.name) ?? node
    if (results.has(target)) return results.get(target)!
    if (open.includes(target)) {
      const names = [...open.slice(open.indexOf(target)), target].map(({ name }) => name)
      throw new Error(`Cycle detected in layer tree: ${names.join(" -> ")}`)
    }
    open.push(target)
    const result = visitor(target, visit)
    open.pop()
    results.set(target, result)
    return result
  }
  return visit(root)
}

/** The first one for a node stays: what has been built with it is still there. */
function register(replacements: readonly Replacement[], replaced: Map<string, LayerNode>) {
  for (const pair of replacements) {
    if (!replaced.has(pair[0].name)) replaced.set(pair[0].name, replacementNode(pair))
  }
}

function replacementNode([source, replacement]: Replacement): LayerNode {
  if (!("implementation" in replacement)) return { ...source, dependencies: [], implementation: replacement }
  if (source.name !== replacement.name) throw new Error(`Cannot replace ${source.name} with ${replacement.name}`)
  if (source.tag !== replacement.tag) throw new Error(`Cannot replace ${source.name} across tags`)
  return replacement
}

const members = (node: LayerNode): readonly LayerNode[] =>
  node.implementation === "group" ? node.dependencies.flatMap(members) : [node]
