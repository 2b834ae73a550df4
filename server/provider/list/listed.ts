// What a service's own list says about its models.

import { Schema } from "effect"
import { type JsonRecord, recordOf } from "#common/json.ts"

const number = Schema.optionalKey(Schema.Finite)
const flag = Schema.optionalKey(Schema.Boolean)

/** A field is missing if the list says nothing about it, or nothing of use, such as 0. */
export const ListedModel = Schema.Struct({
  id: Schema.String,
  name: Schema.String,
  /** How many tokens the model can read and write in all. */
  context: number,
  /** The longest answer in tokens. */
  output: number,
  readsImages: flag,
  usesTools: flag
})
export type ListedModel = typeof ListedModel.Type

const lengths = {
  context: [
    "context_length",
    "context_size",
    "context_window",
    "max_context_length",
    "max_input_tokens",
    "max_model_len",
    "n_ctx"
  ],
  output: ["max_completion_tokens", "max_output_tokens", "max_tokens"]
}
/**
 * A service says yes or no in a field of its own, or lists what the model can do. Some have their own words in such a
 * list, so the ability is only missing if the list contains the word that stands before it here.
 */
const abilities = {
  readsImages: {
    fields: ["image_input", "supports_image_in", "supports_vision", "vision"],
    lists: { input_modalities: ["text", "image"], capabilities: ["completion", "vision"] }
  },
  usesTools: {
    fields: ["function_calling", "supports_tools"],
    lists: { supported_parameters: ["max_tokens", "tools"], capabilities: ["completion", "tools"] }
  }
}
/** Where these facts stand one level deeper. In others, such as "default_parameters", the names have another meaning. */
const places = [
  "architecture",
  "capabilities",
  "chat_template_caps",
  "default_generation_settings",
  "meta",
  "modalities",
  "token_limits",
  "top_provider"
]

/** Reads a record of any service's list. */
export function readFacts(item: JsonRecord): Omit<ListedModel, "id" | "name"> {
  // At llama-server, this is the model's own maximum. "meta" contains the real length, once the model is loaded.
  const ownFacts = item["owned_by"] === "llamacpp" ? { ...item, context_length: undefined } : item
  const records = [ownFacts, ...places.map((place) => recordOf(item[place]))]
  const valuesOf = (name: string) => records.map((record) => record[name])

  // The service that answers may offer less than the model could do.
  const smallest = (names: readonly string[]) => Math.min(...names.flatMap(valuesOf).filter(isLength))
  const knownLengths = Object.entries(lengths)
    .map(([fact, names]) => [fact, smallest(names)] as const)
    .filter(([, length]) => Number.isFinite(length))

  const knownAbilities = Object.entries(abilities).flatMap(([fact, { fields, lists }]) => {
    const flags = fields.flatMap(valuesOf).map((value) => recordOf(value)["supported"] ?? value)
    const listed = Object.entries(lists).flatMap(([name, [usual, ability]]) =>
      valuesOf(name)
        .filter(Array.isArray)
        .map((list) => list.includes(ability) || (list.includes(usual) ? false : undefined))
    )
    const answers = [...flags, ...listed].filter((answer) => typeof answer === "boolean")
    return answers.length === 0 ? [] : [[fact, answers.includes(true)] as const]
  })
  return Object.fromEntries([...knownLengths, ...knownAbilities])
}

/** Services also send null, 0 or -1 for a length that they don't know or limit. */
const isLength = (value: unknown): value is number => typeof value === "number" && value > 0
