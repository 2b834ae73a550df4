// Loaded only for a second-generation server. Its records are converted here, so that the stores hold one shape.

import type { AgentInfo } from "#common/agent.ts"
import { withoutAbsent } from "#common/json.ts"
import type { ProviderInfo, ProviderModel } from "#common/provider.ts"
import type { ModelV2, ProviderV2 } from "#common/v2/provider.ts"
import { nothingHeld } from "#renderer/sync/directory/data.ts"
import type { ProviderCatalog } from "#renderer/sync/read/catalog.ts"
import {
  normalizePermissionRequest,
  normalizeProjectInfo,
  normalizeSessionInfo
} from "#renderer/sync/read/normalize.ts"
import type { ServerReader } from "#renderer/sync/read/reader.ts"
import { createConversations } from "#renderer/sync/read/v2/conversations.ts"
import type { ServerApi } from "#renderer/sync/server/api/api.ts"
import type { AgentV2 } from "#renderer/sync/server/api/records.ts"
import type { ServerSession } from "#renderer/sync/session/session-store.ts"

export function createSecondGenerationReader(api: ServerApi, store: () => ServerSession): ServerReader {
  return {
    ...createConversations(api, store),
    session: (sessionID) => api.session.get({ sessionID }).then(normalizeSessionInfo),
    todos: () => Promise.resolve([]),
    async statuses() {
      const running = Object.entries(await api.session.active()).filter(([, { type }]) => type === "running")
      return Object.fromEntries(running.map(([id]) => [id, { type: "busy" }]))
    },
    permissions: async (directory) =>
      (await api.permission.request.list(at(directory))).data.map(normalizePermissionRequest),
    questions: async (directory) => (await api.question.request.list(at(directory))).data,
    async rootSessions(directory, limit) {
      const page = await api.session.list({ directory, parentID: null, order: "desc", limit })
      return { data: page.data.map(normalizeSessionInfo), limited: true }
    },
    projects: async () => (await api.project.list()).map(normalizeProjectInfo),
    project: (directory) => api.project.current(at(directory)).then(normalizeProjectInfo),
    async path(directory) {
      const location = await api.location.get(at(directory))
      return { home: "", state: "", config: "", worktree: location.directory, directory: location.directory }
    },
    providers: (directory) => readCatalog(api, directory),
    agents: async (directory) => normalizeAgentList((await api.agent.list(at(directory))).data),
    commands: async (directory) => (await api.command.list(at(directory))).data,
    references: async (directory) => (await api.reference.list(at(directory))).data,
    async mcp(directory) {
      const { data } = await api.mcp.list(at(directory))
      return Object.fromEntries(data.map(({ name, status }) => [name, status]))
    },
    async mcpResources(directory) {
      const { data } = await api.mcp.resource.catalog(at(directory))
      return Object.fromEntries(data.resources.map((resource) => [`${resource.server}:${resource.uri}`, resource]))
    },
    // This generation has no routes for these four.
    config: () => Promise.resolve({}),
    trust: () => Promise.resolve(nothingHeld()),
    lsp: () => Promise.resolve([]),
    vcs: () => Promise.resolve({})
  }
}

const at = (directory?: string) => (directory ? { location: { directory } } : {})

async function readCatalog(api: ServerApi, directory?: string) {
  const [providers, models, preferred] = await Promise.all([
    api.provider.list(at(directory)),
    api.model.list(at(directory)),
    api.model.default(at(directory))
  ])
  return catalogOf(providers.data, models.data, preferred.data)
}

export function catalogOf(
  providers: readonly Pick<ProviderV2, "id" | "name" | "api">[],
  models: readonly ModelV2[],
  preferred?: Pick<ModelV2, "id" | "providerID">
): ProviderCatalog {
  const all = new Map<string, ProviderInfo>()
  const defaults: Record<string, string> = {}
  for (const { id, name, api } of providers) {
    const own = models.filter((model) => model.providerID === id && model.status !== "deprecated")
    const byID = Object.fromEntries(own.map((model) => [model.id, modelOf(model)]))
    all.set(id, { id, name, source: "custom", env: [], options: api.settings ?? {}, models: byID })
    const first = preferred?.providerID === id ? preferred : own[0]
    if (first) defaults[id] = first.id
  }
  const defaultModel = preferred ? { providerID: preferred.providerID, modelID: preferred.id } : null
  return { all, connected: [...all.keys()], default: defaults, defaultModel }
}

function modelOf(model: ModelV2): ProviderModel {
  const { id, providerID, name, family, limit, status, capabilities, api } = model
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

const modalities = (kinds: readonly string[]) => ({
  text: kinds.includes("text"),
  audio: kinds.includes("audio"),
  image: kinds.includes("image"),
  video: kinds.includes("video"),
  pdf: kinds.includes("pdf")
})

export const normalizeAgentList = (agents: readonly (AgentInfo | AgentV2)[]) =>
  agents.map((agent) => ("request" in agent ? agentOf(agent) : agent))

function agentOf({ id, mode, description, hidden, color, steps, system, model, ...agent }: AgentV2): AgentInfo {
  const options = agent.request.settings ?? {}
  const [temperature, topP] = [options["temperature"], options["topP"]].map((value) =>
    typeof value === "number" ? value : undefined
  )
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
