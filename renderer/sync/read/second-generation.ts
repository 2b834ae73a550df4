// Reads a second-generation server, and is only loaded for one. Records are converted to the first generation, for the
// stores.

import { type JsonRecord, withoutAbsent } from "#common/json.ts"
import type { AgentInfo } from "#common/records/agent.ts"
import type { CommandInfo } from "#common/records/command.ts"
import type { ProviderInfo, ProviderModel } from "#common/records/provider.ts"
import type { AgentInfoV2 } from "#common/records/v2/agent.ts"
import type { CommandInfoV2 } from "#common/records/v2/command.ts"
import type { ModelV2, ProviderV2 } from "#common/records/v2/provider.ts"
import { emptyFolderTrust } from "#renderer/sync/directory/data.ts"
import type { ProviderCatalog } from "#renderer/sync/read/catalog.ts"
import type { ServerReader } from "#renderer/sync/read/reader.ts"
import { createConversations } from "#renderer/sync/read/v2/conversations.ts"
import { readSession, readSessions } from "#renderer/sync/server/api/second-api.ts"
import { projectOf, type SecondClient } from "#renderer/sync/server/api/second-client.ts"
import { permissionRequest } from "#renderer/sync/server/event/event.ts"
import type { ServerSession } from "#renderer/sync/session/session-store.ts"

/**
 * `messages` and `message` come from `createConversations`, which is spread first so that the
 * members below win over any of the same name. The other reads unwrap the answer and convert it
 * where the formats differ. Where there is no counterpart they resolve to an empty value instead
 * of failing, so the stores need no special case for this generation.
 */
export function createSecondGenerationReader(client: SecondClient, store: () => ServerSession): ServerReader {
  return {
    ...createConversations(client.session, store),
    session: async (sessionID) => readSession(client.session, (await client.session.get({ sessionID })).data.data),
    todos: () => Promise.resolve([]),
    setBack: () => Promise.resolve([]),
    // The server lists only the sessions that are running, so each of them is busy and a session
    // missing from the result isn't running. A directory passed by the caller is ignored.
    async statuses() {
      const running = Object.entries((await client.session.active()).data.data)
      return Object.fromEntries(running.map(([id]) => [id, { type: "busy" }]))
    },
    permissions: async (directory) =>
      (await client.permission.request.list(locationOf(directory))).data.data.map(permissionRequest),
    questions: async (directory) => (await client.question.request.list(locationOf(directory))).data.data,
    async rootSessions(directory, limit) {
      // The parent is the string `"null"`, not the value, and asks for sessions without a parent.
      const { data } = await client.session.list({ directory, parentID: "null", order: "desc", limit })
      // `limited` is always true, because there is no second request without a limit as for the
      // first generation: a refusal rejects.
      return { data: await readSessions(client.session, data.data), limited: true }
    },
    // The answers for projects and locations have a single `data`, unlike those of the other
    // routes, where the body has its own `data` inside.
    projects: async () => (await client.project.list()).data.map(projectOf),
    project: async (directory) => projectOf((await client.project.current(locationOf(directory))).data),
    async path(directory) {
      const { data } = await client.location.get(locationOf(directory))
      // Only the directory is known here. It also stands in for the worktree, and the other paths
      // are left empty.
      return { home: "", state: "", config: "", worktree: data.directory, directory: data.directory }
    },
    providers: (directory) => readCatalog(client, directory),
    agents: async (directory) => (await client.agent.list(locationOf(directory))).data.data.map(agentOf),
    commands: async (directory) => (await client.command.list(locationOf(directory))).data.data.map(commandOf),
    references: async (directory) => (await client.reference.list(locationOf(directory))).data.data,
    async mcp(directory) {
      const { data } = (await client.mcp.list(locationOf(directory))).data
      return Object.fromEntries(data.map(({ name, status }) => [name, status]))
    },
    async mcpResources(directory) {
      const { resources } = (await client.mcp.resource.catalog(locationOf(directory))).data.data
      return Object.fromEntries(
        resources.map((each) => [`${each.server}:${each.uri}`, { ...each, client: each.server }])
      )
    },
    // This generation has no routes for these five.
    config: () => Promise.resolve({}),
    configProblems: () => Promise.resolve([]),
    trust: () => Promise.resolve(emptyFolderTrust()),
    lsp: () => Promise.resolve([]),
    vcs: () => Promise.resolve({})
  }
}

/**
 * Without a directory, or with an empty one, the request has no `location` at all.
 */
const locationOf = (directory?: string) => (directory ? { location: { directory } } : {})

async function readCatalog(client: SecondClient, directory?: string) {
  // The three requests run at the same time. If one fails the whole read fails, and a retry
  // repeats all three, so a catalog is never built from a part of the answers.
  const [providers, models, preferred] = await Promise.all([
    client.provider.list(locationOf(directory)),
    client.model.list(locationOf(directory)),
    client.model.default(locationOf(directory))
  ])
  return catalogOf(providers.data.data, models.data.data, preferred.data.data)
}

/**
 * Groups the flat list of models by provider, in the order of `providers`. Models of a provider
 * that isn't listed are left out, and a provider without usable models stays, with an empty
 * record.
 */
export function catalogOf(
  providers: readonly Pick<ProviderV2, "id" | "name" | "api">[],
  models: readonly ModelV2[],
  preferred?: Pick<ModelV2, "id" | "providerID">
): ProviderCatalog {
  const all = new Map<string, ProviderInfo>()
  const defaults: Record<string, string> = {}
  for (const { id, name, api } of providers) {
    const ownModels = models.filter((model) => model.providerID === id && model.status !== "deprecated")
    const byID = Object.fromEntries(ownModels.map((model) => [model.id, modelOf(model)]))
    all.set(id, { id, name, source: "custom", env: [], options: api.settings ?? {}, models: byID })
    // The server's preferred model is the default of its own provider, and other providers get
    // their first remaining model. With `a2` preferred, `a` gets `a2` and `b`, whose `b0` is
    // deprecated, gets `b1`.
    const first = preferred?.providerID === id ? preferred : ownModels[0]
    // A provider without any model has no key in `defaults`, so readers must expect a missing
    // entry.
    if (first) defaults[id] = first.id
  }
  // `null` means that the server has no preferred model, while a first-generation catalog leaves
  // the field unset.
  const defaultModel = preferred ? { providerID: preferred.providerID, modelID: preferred.id } : null
  return { all, connected: [...all.keys()], default: defaults, defaultModel }
}

/**
 * Fills the first-generation format. Capabilities that aren't derived from the record are set to
 * false, and `attachment` is true as soon as one input kind isn't text. The release date is the
 * day in UTC, and an invalid time would throw a `RangeError` and fail the whole catalog.
 */
function modelOf(model: ModelV2): ProviderModel {
  const { id, providerID, name, family, limit, status, capabilities, api } = model
  // The price without a tier is the basic one, wherever it is in the list. If all have tiers the
  // first is used, and an empty list leads to prices of 0 below.
  const cost = model.cost.find((entry) => entry.tier === undefined) ?? model.cost[0]
  return {
    id,
    providerID,
    name,
    limit,
    status,
    ...withoutAbsent({ family }),
    api: { id: api.id, url: "", npm: api.type === "aisdk" ? api.package : providerID },
    capabilities: {
      temperature: false,
      reasoning: false,
      interleaved: false,
      attachment: capabilities.input.some((kind) => kind !== "text"),
      toolcall: capabilities.tools,
      input: modalities(capabilities.input),
      output: modalities(capabilities.output)
    },
    cost: {
      input: cost?.input ?? 0,
      output: cost?.output ?? 0,
      cache: cost?.cache ?? { read: 0, write: 0 }
    },
    options: api.settings ?? {},
    headers: model.request.headers,
    release_date: new Date(model.time.released).toISOString().slice(0, 10),
    variants: Object.fromEntries(model.variants.map((variant) => [variant.id, variant.body]))
  }
}

/**
 * Every flag is present, as true or false, and kinds other than these five are ignored.
 */
const modalities = (kinds: readonly string[]) => ({
  text: kinds.includes("text"),
  audio: kinds.includes("audio"),
  image: kinds.includes("image"),
  video: kinds.includes("video"),
  pdf: kinds.includes("pdf")
})

/**
 * `hints` comes before the spread, so it is only a default. The model is joined into one string,
 * such as `a/a2`, and the key is absent if the command has no model.
 */
const commandOf = ({ model, ...command }: CommandInfoV2): CommandInfo => ({
  hints: [],
  ...command,
  ...(model && { model: `${model.providerID}/${model.id}` })
})

/**
 * The ID becomes the name. What isn't destructured, such as `request` and `permissions`, stays in
 * `agent` and is converted below.
 */
export function agentOf({
  id,
  mode,
  description,
  hidden,
  color,
  steps,
  system,
  model,
  ...agent
}: SecondAgent): AgentInfo {
  const options = agent.request.settings ?? {}
  // Settings are arbitrary JSON, so only numbers are accepted: a `topP` of `"high"` gives
  // undefined here, but is still in `options`.
  const [temperature, topP] = [options["temperature"], options["topP"]].map((value) =>
    typeof value === "number" ? value : undefined
  )
  // In the rules, `action` changes its meaning: the old `action` becomes `permission`, and
  // `effect` becomes the new `action`. The order of the rules is kept. The model's variant moves
  // up to the agent itself.
  return {
    name: id,
    mode,
    options,
    permission: agent.permissions.map((rule) => ({
      permission: rule.action,
      pattern: rule.resource,
      action: rule.effect
    })),
    ...withoutAbsent({ description, hidden, color, steps, temperature, topP, prompt: system, variant: model?.variant }),
    ...(model && { model: { providerID: model.providerID, modelID: model.id } })
  }
}

/** Servers other than ours also return the settings of the agent's model. */
type SecondAgent = AgentInfoV2 & { readonly request: { readonly settings?: JsonRecord } }
