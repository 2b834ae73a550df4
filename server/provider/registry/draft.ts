// The table of providers while it is being built, and what it is built from.

import type { AuthInfo } from "#common/auth.ts"
import type { ConfigInfo } from "#common/config/config.ts"
import type { ProviderInfo } from "#common/provider.ts"
import type { Hooks } from "#server/config/plugin/hooks.ts"
import { mergeRecords } from "#server/llm/merge-records.ts"
import { type Feed, fromCataloxProvider } from "#server/provider/catalox/record.ts"
import type { Findings, Variables } from "#server/provider/loader/loader.ts"

export interface Sources {
  readonly feed: Feed
  readonly config: ConfigInfo
  readonly credentials: Readonly<Record<string, AuthInfo>>
  /** Reads a credential anew, for plugins that renew tokens. */
  readonly readCredential: (providerID: string) => Promise<AuthInfo | undefined>
  readonly environment: Variables
  readonly hooks: readonly Hooks[]
  readonly directory: string
  readonly enableExperimentalModels: boolean
}

export interface Draft {
  readonly providers: Map<string, ProviderInfo>
  /** What the loaders have found, by provider id. */
  readonly findings: Map<string, Findings>
  /** Packages that the configuration or a plugin names. The catalogue is downloaded, and cannot have code run. */
  readonly namedPackages: Set<string>
}

export const isEnabled = ({ enabled_providers: enabled, disabled_providers: disabled }: ConfigInfo, id: string) =>
  enabled?.includes(id) !== false && disabled?.includes(id) !== true

/** A provider's record before anybody has said more: that of the catalogue, or an empty one for a plugin's own. */
export function knownProvider({ feed, hooks }: Sources, id: string) {
  if (Object.hasOwn(feed, id)) return feed[id]
  const isOfPlugin = hooks.some(({ provider, auth }) => provider?.id === id || auth?.provider === id)
  return isOfPlugin ? { id, name: id, models: {} } : undefined
}

type Patch = Partial<Pick<ProviderInfo, "source" | "key" | "options">>

/** Opens a provider, or changes an open one. A patch for one that nobody knows, or that is switched off, is ignored. */
export function mergeProvider({ providers }: Draft, sources: Sources, id: string, { options = {}, ...patch }: Patch) {
  const known = knownProvider(sources, id)
  const record = providers.get(id) ?? (known && isEnabled(sources.config, id) && fromCataloxProvider(known))
  if (!record) return
  const source = record.source === "config" ? "config" : (patch.source ?? record.source)
  providers.set(id, { ...record, ...patch, source, options: mergeRecords(record.options, options) })
}
