// Repairs a stored prompt, because a damaged part would otherwise crash the page at every start.

import { isRecord } from "#common/json.ts"
import { type PromptPart, textPart } from "#renderer/prompt/state/parts.ts"

/**
 * The fields that must be strings for each type of part. A part whose type isn't listed is
 * dropped, so a new type needs an entry here.
 */
const REQUIRED_TEXTS = new Map<unknown, readonly string[]>([
  ["text", ["content"]],
  ["file", ["content", "path"]],
  ["agent", ["content", "name"]],
  ["image", ["id", "filename", "mime"]]
])

/**
 * Unknown fields are carried over, and the checked ones then overwrite theirs, so the spread has
 * to come first. A context item may lack a comment, but one that isn't a string, such as 7,
 * removes the item.
 */
export function repairPromptRecord(stored: unknown) {
  if (!isRecord(stored)) return {}
  const { prompt, mode, cursor, model, context, displaced } = stored
  const items = isRecord(context) && Array.isArray(context["items"]) ? context["items"] : []
  return {
    ...stored,
    prompt: repairParts(prompt),
    mode: mode === "shell" ? mode : "normal",
    cursor: typeof cursor === "number" ? cursor : undefined,
    model: hasTexts(model, ["providerID", "modelID"]) ? model : undefined,
    displaced: Array.isArray(displaced) ? displaced.map(repairParts) : undefined,
    context: { items: items.filter((item) => hasTexts({ comment: "", ...item }, ["key", "path", "comment"])) }
  }
}

/**
 * The result is never empty: if no part is intact, a single empty text takes their place.
 */
export function repairParts(stored: unknown): PromptPart[] {
  const parts = Array.isArray(stored) ? stored.filter(isPart) : []
  return parts.length > 0 ? parts : [textPart("")]
}

export const hasTexts = (value: unknown, names: readonly string[]) =>
  isRecord(value) && names.every((name) => typeof value[name] === "string")

function isPart(part: unknown): part is PromptPart {
  if (!isRecord(part)) return false
  const names = REQUIRED_TEXTS.get(part["type"])
  // An image also needs a blob with an id; its url may be missing.
  return names !== undefined && hasTexts(part, names) && (part["type"] !== "image" || hasTexts(part["blob"], ["id"]))
}
