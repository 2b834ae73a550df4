// The interface between a location and its plugins.

import type { Effect, Scope } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { AgentDraft } from "#server/config/v2/agent.ts"
import type { CommandDraft } from "#server/config/v2/command.ts"
import type { ProviderHost } from "#server/config/v2/plugin/provider-host.ts"
import type { ReferenceDraft } from "#server/config/v2/reference/reference.ts"
import type { SkillDraft } from "#server/config/v2/skill.ts"
import type { Registry } from "#server/runtime/registry/state.ts"

export interface PluginDefinition {
  readonly id: string
  /** Everything that the plugin registers or starts belongs to its scope, which closes when the plugin is removed. */
  readonly effect: (host: PluginHost) => Effect.Effect<unknown, unknown, Scope.Scope>
}

export interface PluginHost extends ProviderHost {
  /** The plugin's options in the configuration. */
  readonly options: JsonRecord
  readonly agent: Registry<AgentDraft>
  readonly command: Registry<CommandDraft>
  readonly reference: Registry<ReferenceDraft>
  readonly skill: Registry<SkillDraft>
  readonly plugin: {
    readonly add: (plugin: PluginDefinition) => Effect.Effect<void, unknown>
    readonly remove: (id: string) => Effect.Effect<void>
  }
}
