// The service graph. Every service lists its dependencies, and the application compiles all of them into one layer.

import { type Context, Layer } from "effect"

/**
 * How often a service is built. "location": once for each directory and workspace. "global" and "application": once per
 * process, where an "application" service keeps separate state for each directory instance.
 */
type ScopeTag = "global" | "location" | "application"

type AnyLayer = Layer.Layer<never, unknown, any>

export interface LayerNode<out Provides = unknown> {
  readonly name: string
  readonly tag: ScopeTag
  readonly dependencies: readonly LayerNode[]
  /** A group has no layer of its own, only members. An unbound node must be replaced before compiling. */
  readonly implementation: AnyLayer | "group" | "unbound"
  /** Never set. Carries the type of the service. */
  readonly provides?: Provides
}

/** A replacement that is a plain layer gets the name and scope of its source. */
export type Replacement = readonly [source: LayerNode, replacement: LayerNode | Layer.Layer<never, unknown>]

type ProvidedBy<Nodes extends readonly LayerNode[]> = {
  readonly [Index in keyof Nodes]: Nodes[Index] extends LayerNode<infer Provides> ? Provides : never
}[number]

/** Nodes that provide no service, but only do something while they live, have a `name`. */
const nodeMaker =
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

/** A service that is declared here but implemented in a later folder. `compile` needs a replacement for it. */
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
 * Removes the nodes of some scopes from a tree, with their dependencies, so that they can be built elsewhere. Can be
 * called for several trees: shared nodes stay the same, and `hoisted` contains the nodes of all trees so far.
 */
function hoister(tags: readonly ScopeTag[]) {
  const replaced = new Map<string, LayerNode>()
  const done = new Map<LayerNode, LayerNode>()
  const hoisted = new Map<string, LayerNode>()
  return <Provides>(root: LayerNode<Provides>, replacements: readonly Replacement[] = []) => {
    register(replacements, replaced)
    const hoistNode = (node: LayerNode, visit: (node: LayerNode) => LayerNode): LayerNode => {
      if (node.implementation === "group" || !tags.includes(node.tag)) {
        return { ...node, dependencies: node.dependencies.map(visit) }
      }
      if (hoisted.has(node.name)) throw new Error(`Tag ${node.tag} has conflicting implementations for ${node.name}`)
      hoisted.set(node.name, node)
      return group([])
    }
    const node = walk(root, replaced, hoistNode, done) as LayerNode<Provides>
    return { node, hoisted: group([...hoisted.values()]) }
  }
}

/**
 * Returns one layer that builds every service of the tree once. Members of a group are built in order, and each can use
 * the services of those before it.
 */
const compile = <Provides>(root: LayerNode<Provides>, replacements?: readonly Replacement[]) =>
  compiler()(root, replacements)

/**
 * Compiles several trees. Shared nodes become the same layer, and so the same service if the trees are built with one
 * memo map. Replacements also apply to later trees.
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
  make: nodeMaker("application"),
  makeGlobalNode: nodeMaker("global"),
  makeLocationNode: nodeMaker("location"),
  unbound,
  group,
  hoister,
  compile,
  compiler
}

/** Visits each node once, depth first. Visits replacements instead of their sources. */
function walk<Result>(
  root: LayerNode,
  replaced: ReadonlyMap<string, LayerNode>,
  visitor: (node: LayerNode, visit: (node: LayerNode) => Result) => Result,
  results: Map<LayerNode, Result>
) {
  const path: LayerNode[] = []

  const visit = (node: LayerNode): Result => {
    const target = replaced.get(node.name) ?? node
    if (results.has(target)) return results.get(target)!
    if (path.includes(target)) {
      const names = [...path.slice(path.indexOf(target)), target].map(({ name }) => name)
      throw new Error(`Cycle detected in layer tree: ${names.join(" -> ")}`)
    }
    path.push(target)
    const result = visitor(target, visit)
    path.pop()
    results.set(target, result)
    return result
  }
  return visit(root)
}

/** Keeps the first replacement of a node, because services may have been built with it. */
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
