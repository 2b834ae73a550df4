import type { SessionModel } from "#common/session.ts"
import { parseModel } from "#server/config/model-ref.ts"

interface ModelSettings {
  readonly model?: string
  readonly variant?: string
}

/** Another model keeps the variant that was chosen before, and a variant says nothing without a model. */
export function chooseModel(
  known: SessionModel | undefined,
  { model, variant }: ModelSettings
): { model?: SessionModel } {
  const { providerID, modelID: id } = parseModel(model ?? "")
  const chosen = model === undefined ? known : { ...known, providerID, id }
  return chosen === undefined ? {} : { model: { ...chosen, ...(variant !== undefined && { variant }) } }
}
