// Chooses the default model and the model for side tasks, and suggests names for misspelt ones.

import type { ProviderInfo, ProviderModel } from "#common/records/provider.ts"

/** Names of models that can't hold a conversation or use tools. Services list these as well. */
const otherUse =
  /asr|audio|bge|computer-use|embed|guard|i2v|image|live|-mt\b|music|ocr|realtime|rerank|robotics|search|seed(ance|ream)|sora|speech|t2[iv]|transcri|tts|video|voice|whisper/

/** In ascending order of preference. Outdated families come first. */
const familyNames =
  "claude-3 haiku gpt-oss gemma llama muse mistral grok minimax doubao kimi deepseek qwen glm gemini gpt- opus sonnet"
const families = familyNames.split(" ")
const familyOf = (name: string) => families.findIndex((family) => name.includes(family))

type Merit = (name: string, model: ProviderModel) => number | boolean

/**
 * What speaks for a model as the default, the most important first. The higher number wins. Names are read only for what
 * those of later models will tell as well.
 */
const merits: readonly Merit[] = [
  (name, { capabilities }) => !capabilities.lacksTools && !otherUse.test(name),
  // Not everybody can use these: Ollama wants an account for its cloud, SiliconFlow a paid balance.
  (name) => !/[:-]cloud$|^pro\//.test(name),
  (name) => familyOf(name) >= 0,
  sizeClass
]
/** Only among models of known families. A gateway with names of its own may charge more for a model that sees pictures. */
const meritsInFamilies: readonly Merit[] = [
  // A service's newer models can see pictures.
  (_, { capabilities }) => capabilities.input.image,
  familyOf,
  // The "pro" editions of GPT cost ten times as much.
  (name) => !/chat|code|gpt.*-pro\b/.test(name),
  generationOf,
  billionParametersOf,
  // The plain name is the shortest. Others end with a date or the like.
  (name) => -name.length
]

/** Sorts the models, with the best default first. */
export const sort = (models: readonly ProviderModel[]) =>
  models
    .map((model) => ({ model, values: meritsOf(model) }))
    .toSorted((one, other) => {
      const decisive = one.values.findIndex((value, index) => value !== other.values[index])
      return decisive < 0 ? descending(one.model.id, other.model.id) : other.values[decisive]! - one.values[decisive]!
    })
    .map(({ model }) => model)

function meritsOf(model: ProviderModel) {
  const name = model.id.toLowerCase()
  const relevantMerits = familyOf(name) < 0 ? merits : [...merits, ...meritsInFamilies]
  return relevantMerits.map((merit) => Number(merit(name, model)))
}

/** The largest models often have no size in their name. Ollama's default sizes are small. */
function sizeClass(name: string) {
  const billions = billionParametersOf(name) || Infinity
  if (billions < 20 || name.endsWith(":latest")) return 0
  return billions < 100 || /-(air|lite|mini|nano|small|tiny|vision|vl)\b|haiku|\dv\b/.test(name) ? 1 : 2
}

/** Returns 35 for "qwen3.6-35b-a3b", and 0 if the name doesn't tell. */
function billionParametersOf(name: string) {
  return Number(/(?<![\d.a])(\d+(\.\d+)?)b\b/.exec(name)?.[1] ?? 0)
}

/** Returns 5.2 for "gpt-5.2", "gpt-52" and "claude-5-2-20270105", and 0 if the name doesn't tell. */
function generationOf(name: string) {
  const withoutDatesAndSizes = name.replaceAll(/(\d\d-)?\d{4}(-\d\d)*|\d{3,}|\d+(\.\d+)?[bkt]\b/g, "")
  const [, major = "0", minor = "0"] = /(\d)(?:[.p-]?(\d+))?/.exec(withoutDatesAndSizes) ?? []
  return Number(`${major}.${minor}`)
}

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
