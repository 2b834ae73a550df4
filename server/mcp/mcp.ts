import type { GetPromptResult, Prompt, ReadResourceResult, ResourceTemplate } from "@modelcontextprotocol/sdk/types.js"
import { Context, Effect, Layer } from "effect"
import { type McpResource } from "#common/mcp.ts"
import { type LocalTools } from "#server/llm/tool-runtime.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export interface ServerInstructions {
  readonly name: string
  readonly instructions: string
  /** Names of the server's tools. */
  readonly tools: ReadonlyArray<string>
}

/** Items of several servers by key; `client` names the server of each. */
type Keyed<Item> = Readonly<Record<string, Item & { readonly client: string }>>

export class MCP extends Context.Service<
  MCP,
  {
    /** Begins to connect the configured servers, without waiting for them. */
    readonly init: () => Effect.Effect<void>
    readonly tools: () => Effect.Effect<LocalTools>
    readonly instructions: () => Effect.Effect<ReadonlyArray<ServerInstructions>>
    readonly prompts: () => Effect.Effect<Keyed<Prompt>>
    /** Nothing when the server can't give it. */
    readonly getPrompt: (
      server: string,
      name: string,
      args?: Readonly<Record<string, string>>
    ) => Effect.Effect<GetPromptResult | undefined>
    readonly resources: (server?: string) => Effect.Effect<Keyed<McpResource>>
    readonly resourceTemplates: (server?: string) => Effect.Effect<Keyed<ResourceTemplate>>
    /** Nothing when the server can't give it. */
    readonly readResource: (server: string, uri: string) => Effect.Effect<ReadResourceResult | undefined>
  }
>()("@kestrune/MCP") {
  static readonly layer = Layer.succeed(MCP, {
    init: () => Effect.void,
    tools: () => Effect.succeed({}),
    instructions: () => Effect.succeed([]),
    prompts: () => Effect.succeed({}),
    getPrompt: () => Effect.undefined,
    resources: () => Effect.succeed({}),
    resourceTemplates: () => Effect.succeed({}),
    readResource: () => Effect.undefined
  })
  static readonly node = LayerNode.make({ service: MCP, layer: MCP.layer })
}
