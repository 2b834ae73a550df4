import type { SessionModel } from "#common/session.ts"
import { parseModel } from "#server/config/model-ref.ts"

interface ModelSettings {
  readonly model?: string
  readonly variant?: string
}

/**
 * Merges a model setting into the known one. A new model keeps the earlier variant, and a variant without a model is
 * ignored.
 */
export function chooseModel(
  known: SessionModel | undefined,
  { model, variant }: ModelSettings
): { model?: SessionModel } {
  const { providerID, modelID: id } = parseModel(model ?? "")
  const chosen = model === undefined ? known : { ...known, providerID, id }
  return chosen === undefined ? {} : { model: { ...chosen, ...(variant !== undefined && { variant }) } }
}
