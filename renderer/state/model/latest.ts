const MAX_AGE_MS = 180 * 24 * 60 * 60 * 1000

interface DatedModel {
  provider: { id: string }
  family?: string | undefined
  release_date: string
}

/** The models that are listed by default: the newest recent one of each family, and all without a date. */
export function modelsShownByDefault<Model extends DatedModel>(models: readonly Model[], now = Date.now()) {
  const ageOf = (model: Model) => Math.abs(now - Date.parse(model.release_date))
  const recent = models.filter((model) => model.family && ageOf(model) < MAX_AGE_MS)
  const families = Map.groupBy(recent, (model) => `${model.provider.id}\n${model.family}`)
  const newest = [...families.values()].map((family) =>
    family.reduce((best, model) => (model.release_date > best.release_date ? model : best))
  )
  return new Set([...newest, ...models.filter((model) => Number.isNaN(ageOf(model)))])
}
