// Chooses the default model and the model for side tasks, and suggests names for misspelt ones.

import type { ProviderInfo, ProviderModel } from "#common/records/provider.ts"

/** Names of models that can't hold a conversation or use tools. Services list these as well. */
const otherUse =
  /asr|audio|bge|computer-use|embed|i2v|image|live|-mt\b|music|ocr|realtime|rerank|robotics|search|seed(ance|ream)|sora|speech|t2[iv]|transcri|tts|video|voice|whisper/
/** Small models, by name or by fewer than 20 billion parameters. */
const smallEdition = /-(air|fast|flash|lite|mini|nano|speed|turbo|vl)\b|haiku|\dv\b|\b1?\d(\.\d)?b\b/

const shortcomingOf = (id: string) => (otherUse.test(id) ? 2 : Number(smallEdition.test(id)))

/** Parts of model names, in ascending order of preference. Specialised and outdated models come first. */
const priorities = (
  "claude-3 haiku chatgpt chat-latest codex gpt-oss gemma " + "kimi-k deepseek glm qwen -pro gemini gpt- opus sonnet"
).split(" ")
const priorityOf = (id: string) => priorities.findIndex((part) => id.includes(part))

/** Sorts the models, with the best default first. */
export const sort = (models: readonly ProviderModel[]) =>
  models
    .map((model) => {
      const id = model.id.toLowerCase()
      return { model, id, shortcoming: shortcomingOf(id), priority: priorityOf(id), isLatest: id.includes("latest") }
    })
    .toSorted(
      (one, other) =>
        one.shortcoming - other.shortcoming ||
        other.priority - one.priority ||
        Number(other.isLatest) - Number(one.isLatest) ||
        descending(one.id, other.id)
    )
    .map(({ model }) => model)

const descending = (one: string, other: string) => (one === other ? 0 : one > other ? -1 : 1)

/** The default model of each provider that has any models. Keys are provider ids. */
export const defaultModelIDs = (providers: Readonly<Record<string, ProviderInfo>>): Record<string, string> =>
  Object.fromEntries(
    Object.entries(providers).flatMap(([id, { models }]) =>
      sort(Object.values(models))
        .slice(0, 1)
        .map((model) => [id, model.id])
    )
  )

/** Families of fast and cheap models, in order of preference. */
const smallFamilies = "claude-haiku gemini-flash-lite gemini-flash gpt-nano gpt-mini glm-flash qwen-flash".split(" ")

/** Returns the provider's model for side tasks such as titles. */
export function smallModel({ id, models, options }: ProviderInfo): ProviderModel | undefined {
  // On Azure, only models that the customer has deployed can be called.
  if (id === "azure" || id === "azure-cognitive-services") return undefined
  const newestFirst = Object.values(models).toSorted(
    (one, other) => descending(one.release_date, other.release_date) || descending(one.id, other.id)
  )
  for (const family of smallFamiliesOf(id)) {
    const members = newestFirst.filter((model) => model.family === family)
    const chosen = id === "amazon-bedrock" ? findReachableModel(`${options["region"]}`, members) : members[0]
    if (chosen !== undefined) return chosen
  }
  return undefined
}

function smallFamiliesOf(providerID: string) {
  if (providerID.startsWith("kestrune")) return ["gpt-nano"]
  return providerID.startsWith("github-copilot") ? ["gpt-mini", ...smallFamilies] : smallFamilies
}

/** Returns a Bedrock model that can be called from the region. Some ids start with a region, such as "eu.". */
function findReachableModel(region: string, models: readonly ProviderModel[]) {
  const placeOf = ({ id }: ProviderModel) => /^(global|us|eu)\./.exec(id)?.[1]
  const places = ["global", region.split("-")[0], undefined]
  return places.flatMap((place) => models.filter((model) => placeOf(model) === place))[0]
}

/** Returns up to three models that the misspelt name may refer to. */
export function modelSuggestions(
  provider: ProviderInfo | undefined,
  requested: string,
  enableExperimentalModels: boolean
): readonly string[] {
  const candidates = Object.values(provider?.models ?? {})
    .filter(({ status }) => status !== "deprecated" && (status !== "alpha" || enableExperimentalModels))
    .map(({ id }) => id)
  const closeMatches = fuzzyMatches(candidates, requested)
  if (closeMatches.length > 0) return closeMatches

  const words = requested.toLowerCase().split(/[^a-z0-9]+/)
  const countSharedWords = (id: string) =>
    words.filter((word) => word.length > 1 && id.toLowerCase().includes(word)).length
  return candidates
    .filter((id) => countSharedWords(id) > 0)
    .toSorted((one, other) => countSharedWords(other) - countSharedWords(one) || descending(other, one))
    .slice(0, 3)
}

/**
 * Returns the names that contain the requested letters in this order, those with the fewest other letters in between
 * first.
 */
export const fuzzyMatches = (names: readonly string[], requested: string): readonly string[] =>
  names
    .flatMap((name) => {
      const spread = spreadOf(name.toLowerCase(), requested.toLowerCase())
      return spread === undefined ? [] : [{ name, spread }]
    })
    .toSorted((one, other) => one.spread - other.spread || one.name.length - other.name.length)
    .slice(0, 3)
    .map(({ name }) => name)

/** Counts the other letters between the requested ones. Returns undefined if the name doesn't contain them in order. */
function spreadOf(name: string, letters: string) {
  let spread = 0
  let end = -1
  for (const letter of letters) {
    const found = name.indexOf(letter, end + 1)
    if (found < 0) return undefined
    if (end >= 0) spread += found - end - 1
    end = found
  }
  return spread
}
