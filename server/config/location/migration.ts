// Converts a configuration document of the first generation to the second, each time that it is loaded.

import { Record, Struct } from "effect"
import { isRecord, type JsonRecord, withoutAbsent } from "#common/json.ts"
import type { AgentConfig, ConfigInfo } from "#common/records/config/config.ts"
import type { McpConfig } from "#common/records/config/server.ts"
import { shareModeOf } from "#server/config/config.ts"
import { lowererOf, snakeCase } from "#server/config/location/provider-options.ts"
import type { ConfigInfoV2 } from "#server/config/location/schema.ts"
import { actionsByPattern } from "#server/config/permission/rule.ts"

/** The name of each setting in the second generation. Without one, it has no effect in the second runtime. */
const newNames: { readonly [Name in keyof Required<ConfigInfo>]: keyof ConfigInfoV2 | undefined } = {
  $schema: "$schema",
  agent: "agents",
  attachment: "attachments",
  autoshare: "share",
  autoupdate: "autoupdate",
  command: "commands",
  compaction: "compaction",
  default_agent: "default_agent",
  disabled_providers: undefined,
  enabled_providers: undefined,
  enterprise: "enterprise",
  experimental: "experimental",
  formatter: "formatter",
  instructions: "instructions",
  layout: undefined,
  logLevel: undefined,
  lsp: "lsp",
  mcp: "mcp",
  mode: "agents",
  model: "model",
  permission: "permissions",
  plugin: "plugins",
  provider: "providers",
  reference: "references",
  references: "references",
  server: undefined,
  share: "share",
  shell: "shell",
  skills: "skills",
  small_model: undefined,
  snapshot: "snapshots",
  subagent_depth: undefined,
  tool_output: "tool_output",
  tools: "permissions",
  username: "username",
  watcher: "watcher"
}

const namesOfFirst = Struct.keys(newNames).filter((name) => newNames[name] !== name)

/** People also write "subagent_depth" into files of the second generation, where it belongs to "experimental". */
export const isV1 = (value: unknown): value is JsonRecord =>
  isRecord(value) && namesOfFirst.some((name) => name !== "subagent_depth" && Object.hasOwn(value, name))

/** The result isn't validated yet. */
export function migrate(config: ConfigInfo): JsonRecord {
  const { compaction, skills, experimental } = config
  const modes = Record.map(config.mode ?? {}, (agent): AgentConfig => ({ ...agent, mode: "primary" }))
  return withoutAbsent({
    // Those whose format has changed, too, are replaced below.
    ...Struct.omit(config, namesOfFirst),
    share: shareModeOf(config),
    permissions: toPermissions(config),
    agents: unlessEmpty(Record.map({ ...config.agent, ...modes }, migrateAgent)),
    snapshots: config.snapshot,
    attachments: config.attachment,
    mcp: migrateMcp(config),
    compaction:
      compaction &&
      withoutAbsent({
        ...Struct.pick(compaction, ["auto", "prune"]),
        keep: withoutAbsent({ tokens: compaction.preserve_recent_tokens }),
        buffer: compaction.reserved
      }),
    skills: skills && [...(skills.paths ?? []), ...(skills.urls ?? [])],
    commands: config.command,
    references: config.references ?? config.reference,
    plugins: config.plugin?.map((item) => (typeof item === "string" ? item : { package: item[0], options: item[1] })),
    experimental: experimental?.policies && { policies: experimental.policies },
    providers: config.provider && Record.map(config.provider, migrateProvider)
  })
}

/** The last matching rule applies, so permissions come after the switches of tools and override them. */
const toPermissions = ({ tools = {}, permission = {} }: Pick<ConfigInfo, "tools" | "permission">) =>
  unlessEmpty([
    ...Object.entries(tools).map(([tool, on]) => ({
      action: normalizeAction(tool),
      resource: "*",
      effect: on ? "allow" : "deny"
    })),
    ...Object.entries(permission).flatMap(([action, rule]) =>
      actionsByPattern(rule).map(([resource, effect]) => ({ action, resource, effect }))
    )
  ])

const normalizeAction = (tool: string) => (tool === "write" || tool === "patch" ? "edit" : tool)

function migrateAgent(agent: AgentConfig) {
  const body = unlessEmpty({ ...agent.options, ...Struct.pick(agent, ["temperature", "top_p"]) })
  return withoutAbsent({
    ...Struct.pick(agent, ["model", "variant", "description", "mode", "hidden", "color", "steps"]),
    request: body && { body },
    system: agent.prompt,
    disabled: agent.disable,
    permissions: toPermissions({ permission: agent.permission ?? {} })
  })
}

function migrateMcp({ mcp = {}, experimental }: ConfigInfo) {
  const servers = Object.entries(mcp).flatMap(([name, entry]) =>
    entry.type === undefined ? [] : [[name, migrateServer(entry)]]
  )
  const request = experimental?.mcp_timeout
  if (!request && servers.length === 0) return undefined
  return { ...(request && { timeout: { request } }), servers: Object.fromEntries(servers) }
}

const migrateServer = ({ enabled, timeout, ...server }: McpConfig) => ({
  ...server,
  ...(enabled !== undefined && { disabled: !enabled }),
  ...(timeout !== undefined && { timeout: { request: timeout } }),
  ...(server.type === "remote" && server.oauth && { oauth: snakeCase(server.oauth) })
})

type ProviderConfig = NonNullable<ConfigInfo["provider"]>[string]
type ModelConfig = NonNullable<ProviderConfig["models"]>[string]

function migrateProvider({ name, env, npm, api, options, models }: ProviderConfig) {
  const { url, headers, body, settings = {} } = lowererOf(npm).provider(options ?? {})
  return withoutAbsent({
    name,
    env,
    api: npm === undefined ? undefined : withoutAbsent({ type: "aisdk", package: npm, url: api ?? url, settings }),
    request: options && withoutAbsent({ headers, body }),
    models: models && Record.map(models, (model) => migrateModel(model, npm))
  })
}

function migrateModel(model: ModelConfig, providerPackage: string | undefined) {
  const { id, provider: { npm, api: url } = {}, tool_call: tools, modalities: { input, output } = {} } = model
  const { headers, options, variants, cost, limit } = model
  const { request } = lowererOf(npm ?? providerPackage)
  const apiFields = npm === undefined ? { id } : { id, type: "aisdk", package: npm, url, settings: {} }
  return withoutAbsent({
    ...Struct.pick(model, ["family", "name"]),
    api: unlessEmpty(withoutAbsent(apiFields)),
    capabilities:
      (tools ?? input ?? output) === undefined
        ? undefined
        : { tools: tools ?? false, input: input ?? [], output: output ?? [] },
    request: (headers ?? options) && withoutAbsent({ headers, body: options && request(options) }),
    // The second generation has no disabled variants, and the mark must not be sent to a provider.
    variants:
      variants &&
      Object.entries(variants).flatMap(([id, { disabled, ...options }]) =>
        disabled ? [] : [{ id, body: request(options) }]
      ),
    cost: cost && [
      toPrices(cost),
      ...(cost.context_over_200k
        ? [{ tier: { type: "context", size: 200_000 }, ...toPrices(cost.context_over_200k) }]
        : [])
    ],
    disabled: model.status === "deprecated" ? true : undefined,
    limit: limit && Record.map<string, number, number>(limit, toSafeInteger)
  })
}

const toPrices = ({ input, output, cache_read: read, cache_write: write }: NonNullable<ModelConfig["cost"]>) => ({
  input,
  output,
  cache: withoutAbsent({ read, write })
})

const toSafeInteger = (value: number) =>
  Math.max(Number.MIN_SAFE_INTEGER, Math.min(Number.MAX_SAFE_INTEGER, Math.trunc(value)))

const unlessEmpty = <Members extends object>(members: Members) =>
  Object.keys(members).length === 0 ? undefined : members
