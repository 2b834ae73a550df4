// How much of a model's window a conversation may fill.

import { type ProviderModel } from "#common/provider.ts"
import { type ConfigInfo } from "#server/config/schema.ts"

const defaultOutputMax = 32_000
/** Room for the request that asks for a summary. */
const compactionBuffer = 20_000

/** The longest answer to ask for. */
export const maxOutputTokens = ({ limit }: Pick<ProviderModel, "limit">, outputTokenMax = defaultOutputMax) =>
  Math.min(limit.output || Infinity, outputTokenMax)

/** In tokens; 0 for a model whose window is not known. */
export const usable = ({
  cfg,
  model,
  outputTokenMax
}: {
  readonly cfg: Pick<ConfigInfo, "compaction">
  readonly model: Pick<ProviderModel, "limit">
  readonly outputTokenMax: number | undefined
}) => {
  const { context, input } = model.limit
  if (context === 0) return 0
  const output = maxOutputTokens(model, outputTokenMax)
  if (input === undefined) return Math.max(0, context - output)
  return Math.max(0, input - (cfg.compaction?.reserved ?? Math.min(compactionBuffer, output)))
}
