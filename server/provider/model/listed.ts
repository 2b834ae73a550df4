// What a service's own list says about its models.

import { Schema } from "effect"
import { isRecord, type JsonRecord, recordOf } from "#common/json.ts"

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
  context: ["context_length", "context_window", "max_context_length", "max_input_tokens", "max_model_len", "n_ctx"],
  output: ["max_completion_tokens", "max_output_tokens", "max_tokens"]
}
/** A service says either yes or no in a field of its own, or lists what the model can do. */
const abilities = {
  readsImages: {
    fields: ["image_input", "supports_image_in", "supports_vision", "vision"],
    lists: { input_modalities: "image", capabilities: "vision" }
  },
  usesTools: {
    fields: ["function_calling", "supports_tools"],
    lists: { supported_parameters: "tools", capabilities: "tools" }
  }
}

/** Reads a record of any service's list. Some facts stand one level deeper, as in "meta" or "top_provider". */
export function readFacts(item: JsonRecord): Omit<ListedModel, "id" | "name"> {
  const records = [item, ...Object.values(item).filter(isRecord)]
  const valuesOf = (name: string) => records.map((record) => record[name])

  // The service that answers may offer less than the model could do.
  const smallest = (names: readonly string[]) => Math.min(...names.flatMap(valuesOf).filter(isLength))
  const knownLengths = Object.entries(lengths)
    .map(([fact, names]) => [fact, smallest(names)] as const)
    .filter(([, length]) => Number.isFinite(length))

  const knownAbilities = Object.entries(abilities).flatMap(([fact, { fields, lists }]) => {
    const flags = fields.flatMap(valuesOf).map((value) => recordOf(value)["supported"] ?? value)
    const listed = Object.entries(lists).flatMap(([name, ability]) =>
      valuesOf(name)
        .filter(Array.isArray)
        .map((list) => list.includes(ability))
    )
    const answers = [...flags, ...listed].filter((answer) => typeof answer === "boolean")
    return answers.length === 0 ? [] : [[fact, answers.includes(true)] as const]
  })
  return Object.fromEntries([...knownLengths, ...knownAbilities])
}

/** Services also send null, 0 or -1 for a length that they don't know or limit. */
const isLength = (value: unknown): value is number => typeof value === "number" && value > 0
