import { Record, Struct } from "effect"
import type { ConfigInfo } from "#common/config/config.ts"
import { parseModel } from "#server/config/model-ref.ts"

/** Removes models whose provider isn't available, so that the user's own choice applies. */
export function withoutModelsOf(providers: readonly string[], info: ConfigInfo): ConfigInfo {
  const isMissing = (model?: string) => model !== undefined && providers.includes(parseModel(model).providerID)
  const each = <Entry extends { readonly model?: string }>(entries: Readonly<Record<string, Entry>>) =>
    Record.map(entries, (entry) => (isMissing(entry.model) ? (Struct.omit(entry, ["model"]) as Entry) : entry))
  const { model, small_model: small, agent, mode, command, ...rest } = info
  return {
    ...rest,
    ...(model !== undefined && !isMissing(model) && { model }),
    ...(small !== undefined && !isMissing(small) && { small_model: small }),
    ...(agent && { agent: each(agent) }),
    ...(mode && { mode: each(mode) }),
    ...(command && { command: each(command) })
  }
}
