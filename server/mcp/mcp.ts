// Servers that provide tools, prompts and resources (Model Context Protocol). Each open folder has its own.

import type { Client } from "@modelcontextprotocol/sdk/client/index.js"
import type * as Protocol from "@modelcontextprotocol/sdk/types.js"
import { Context, Effect, Layer } from "effect"
import type { McpConfig } from "#common/records/config/server.ts"
import type { McpAuthStart, McpStatus, McpStatusMap } from "#common/records/mcp.ts"
import { CommandTemplateError, McpPrompts } from "#server/config/command/command.ts"
import { Config } from "#server/config/config.ts"
import { describeLink, fetchList, type List, lists, type McpTool, type Send } from "#server/mcp/catalog.ts"
import type { McpError, McpNotFoundError } from "#server/mcp/error.ts"
import { McpAuth } from "#server/mcp/oauth/auth.ts"
import { McpBrowser } from "#server/mcp/oauth/browser.ts"
import { McpOAuthCallback } from "#server/mcp/oauth/callback.ts"
import { type AwaitedSignIns, makeSignIn } from "#server/mcp/oauth/sign-in.ts"
import { isStarting, makeServers } from "#server/mcp/servers.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { currentInstance, perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export interface ServerInstructions {
  readonly name: string
  readonly instructions: string
  /** The keys of the server's tools. */
  readonly tools: readonly string[]
}

/** Items of several servers by key. `client` is the name of the item's server. */
type ItemsByKey<Item> = Readonly<Record<string, Item & { readonly client: string }>>
type SignInError = McpError | McpNotFoundError

/**
 * Only `status` waits until every configured server has connected or failed. The other queries wait a few seconds at
 * most, and leave out servers that are not connected.
 */
export class MCP extends Context.Service<
  MCP,
  {
    /** Starts connecting the configured servers in the background. */
    readonly init: () => Effect.Effect<void>
    readonly status: () => Effect.Effect<McpStatusMap>
    /** Doesn't wait. Servers that are still starting are "pending". */
    readonly currentStatus: () => Effect.Effect<McpStatusMap>
    readonly clients: () => Effect.Effect<ReadonlyMap<string, Client>>
    /** Returns a function that tells whether the connected servers are still the same. */
    readonly makeUnchangedCheck: () => Effect.Effect<() => boolean>
    readonly tools: () => Effect.Effect<Readonly<Record<string, McpTool>>>
    readonly instructions: () => Effect.Effect<readonly ServerInstructions[]>
    readonly prompts: () => Effect.Effect<ItemsByKey<Protocol.Prompt>>
    readonly getPrompt: (
      server: string,
      name: string,
      args?: Readonly<Record<string, string>>
    ) => Effect.Effect<Protocol.GetPromptResult | undefined>
    readonly resources: (server?: string) => Effect.Effect<ItemsByKey<Protocol.Resource>>
    readonly resourceTemplates: (server?: string) => Effect.Effect<ItemsByKey<Protocol.ResourceTemplate>>
    readonly readResource: (server: string, uri: string) => Effect.Effect<Protocol.ReadResourceResult | undefined>

    /** Adds or replaces a server until the folder is closed. The configuration is not changed. */
    readonly add: (name: string, config: McpConfig) => Effect.Effect<McpStatusMap>
    readonly connect: (name: string) => Effect.Effect<McpStatus, McpNotFoundError>
    readonly disconnect: (name: string) => Effect.Effect<void, McpNotFoundError>

    readonly supportsOAuth: (name: string) => Effect.Effect<boolean, McpNotFoundError>
    /** Starts a sign-in. The caller passes the resulting code to `finishAuth`. */
    readonly startAuth: (name: string) => Effect.Effect<McpAuthStart, SignInError>
    readonly finishAuth: (name: string, code: string) => Effect.Effect<McpStatus, SignInError>
    /** Opens the user's browser, and waits until the sign-in is complete. */
    readonly authenticate: (name: string) => Effect.Effect<McpStatus, SignInError>
    readonly removeAuth: (name: string) => Effect.Effect<void, McpNotFoundError>
  }
>()("@kestrune/MCP") {
  static readonly layer = Layer.effect(MCP, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: MCP,
    layer: MCP.layer,
    dependencies: [Config.node, EventV2Bridge.node, FSUtil.node, McpAuth.node, McpBrowser.node, McpOAuthCallback.node]
  })
}

function* make() {
  /** The servers that the user has switched on or off, by folder. */
  const switches = new Map<string, Map<string, boolean>>()
  const awaitedSignIns: AwaitedSignIns = new Map()
  const state = yield* perInstance(
    Effect.gen(function* () {
      const { directory } = yield* currentInstance
      const folderSwitches = switches.get(directory) ?? new Map<string, boolean>()
      switches.set(directory, folderSwitches)
      const servers = yield* makeServers(folderSwitches)
      return { servers, signIn: yield* makeSignIn(servers, awaitedSignIns) }
    })
  )
  const allServers = Effect.flatMap(state, ({ servers }) => servers.all)
  const currentServers = Effect.flatMap(state, ({ servers }) => servers.forTurn)

  const connectedServers = (onlyName?: string) =>
    Effect.map(currentServers, (servers) =>
      servers.flatMap(({ name, connection }) =>
        connection && (onlyName ?? name) === name ? [{ name, ...connection }] : []
      )
    )

  const collect = Effect.fnUntraced(function* <Item>(list: List<Item>, onlyName?: string) {
    const found = yield* Effect.forEach(yield* connectedServers(onlyName), (server) => fetchList(server, list), {
      concurrency: "unbounded"
    })
    return Object.fromEntries(found.flat())
  })

  const askServer = Effect.fnUntraced(function* <Answer>(
    server: string,
    label: string,
    request: (send: Send) => Effect.Effect<Answer, McpError>
  ) {
    const [found] = yield* connectedServers(server)
    const logFailure = (error: string) =>
      Effect.as(Effect.logWarning(`failed to get ${label}`, { clientName: server, error }), undefined)
    if (found === undefined) return yield* logFailure("not connected")
    return yield* Effect.catch(request(found.send), ({ message }) => logFailure(message))
  })

  const status = () =>
    Effect.map(allServers, (servers) => Object.fromEntries(servers.map(({ name, status }) => [name, status])))

  const currentStatus = () =>
    Effect.map(
      Effect.flatMap(state, ({ servers }) => servers.listed),
      (servers): McpStatusMap =>
        Object.fromEntries(
          servers.map((server) => [server.name, isStarting(server) ? { status: "pending" } : server.status])
        )
    )

  return MCP.of({
    init: () => Effect.asVoid(state),
    status,
    currentStatus,
    clients: () =>
      Effect.map(connectedServers(), (servers) => new Map(servers.map(({ name, client }) => [name, client]))),
    makeUnchangedCheck: () =>
      Effect.map(state, ({ servers }) => {
        const before = servers.clients()
        return () => servers.clients().every((client, index) => client === before[index])
      }),
    tools: () =>
      Effect.map(connectedServers(), (servers) =>
        Object.fromEntries(servers.flatMap(({ tools }) => Object.entries(tools)))
      ),
    instructions: () =>
      Effect.map(connectedServers(), (servers) =>
        servers.flatMap(({ name, client, tools }) => {
          const instructions = client.getInstructions()?.trim()
          return instructions ? [{ name, instructions, tools: Object.keys(tools) }] : []
        })
      ),
    prompts: () => collect<Protocol.Prompt>(lists.prompts),
    getPrompt: (server, name, args = {}) =>
      askServer(server, "prompt", (send) =>
        send((client, options) => client.getPrompt({ name, arguments: args }, options))
      ),
    resources: (server) => collect<Protocol.Resource>(lists.resources, server),
    resourceTemplates: (server) => collect<Protocol.ResourceTemplate>(lists.resourceTemplates, server),
    readResource: (server, uri) =>
      askServer(server, "resource", (send) => send((client, options) => client.readResource({ uri }, options))),

    add: (name, config) => Effect.flatMap(state, ({ servers }) => Effect.andThen(servers.add(name, config), status())),
    connect: (name) => Effect.flatMap(state, ({ servers }) => servers.connect(name)),
    disconnect: (name) => Effect.flatMap(state, ({ servers }) => servers.disconnect(name)),

    supportsOAuth: (name) => Effect.flatMap(state, ({ signIn }) => signIn.isSupported(name)),
    startAuth: (name) => Effect.flatMap(state, ({ signIn }) => signIn.start(name)),
    finishAuth: (name, code) => Effect.flatMap(state, ({ signIn }) => signIn.finish(name, code)),
    authenticate: (name) => Effect.flatMap(state, ({ signIn }) => signIn.authenticate(name)),
    removeAuth: (name) => Effect.flatMap(state, ({ signIn }) => signIn.remove(name))
  })
}

/** Offers the prompts of all servers as slash commands. */
export const promptsForCommands = LayerNode.make({
  service: McpPrompts,
  layer: Layer.effect(McpPrompts, Effect.gen(makePrompts)),
  dependencies: [MCP.node]
})

function* makePrompts() {
  const mcp = yield* MCP
  return McpPrompts.of({
    list: Effect.fnUntraced(function* () {
      const isCurrent = yield* mcp.makeUnchangedCheck()
      return { prompts: yield* mcp.prompts(), isCurrent }
    }),
    text: Effect.fnUntraced(function* ({ client, name }, args) {
      const prompt = yield* mcp.getPrompt(client, name, args)
      if (prompt !== undefined) return prompt.messages.map(({ content }) => textOf(content)).join("\n")
      return yield* new CommandTemplateError({ message: `MCP server "${client}" did not give its prompt "${name}"` })
    })
  })
}

function textOf(content: Protocol.PromptMessage["content"]) {
  if (content.type === "text") return content.text
  if (content.type === "resource_link") return describeLink(content)
  return content.type === "resource" && "text" in content.resource ? content.resource.text : ""
}
