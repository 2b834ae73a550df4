// Turns a capability's name and parameters into an HTTP request. It has no side effects, so it also serves to validate
// a call.

import { capabilities, type CapabilityName, groupOf, isCapabilityName } from "#common/cloud/capabilities.ts"
import { type JsonRecord, recordOf } from "#common/json.ts"
import {
  IMAGE_GENERATION_POLICY,
  imageGenerationParameters,
  LATEX_IMAGE_IMPORT_CALL,
  schemaOf
} from "#desktop/cloud/capability/parameters.ts"
import { parseInput } from "#desktop/cloud/parse-input.ts"

interface SpecialCase {
  /**
   * Gets the raw input, before the schema has seen it.
   */
  beforeCheck?: (parameters: unknown) => unknown
  /**
   * Gets only parameters that the schema has accepted.
   */
  afterCheck?: (parameters: JsonRecord) => JsonRecord
  /** Added to the error message that the agent gets for wrong parameters. */
  guidance?: string
}

const specialCases: Partial<Record<CapabilityName, SpecialCase>> = {
  "writing.image_generate": { beforeCheck: imageGenerationParameters, guidance: IMAGE_GENERATION_POLICY },
  "latex.image_import": { guidance: LATEX_IMAGE_IMPORT_CALL },
  "writing.review": { afterCheck: requireEdits },
  "grants.stats": { afterCheck: kindAsInfoType },
  "grants.facets": { afterCheck: kindAsInfoType }
}

/**
 * Once the parameters have passed their check, those named by the route's placeholders move into
 * the path. What is left becomes the query of a GET, or the body for other methods.
 */
export function ecosystemRequest(name: string, parameters: unknown) {
  if (!isCapabilityName(name)) throw new Error("未知Quorvel能力，请先查看能力目录")
  const { method, effect, response, path: template } = capabilities[name]
  // A copy, because filling the route deletes from it.
  const rest = { ...parametersOf(name, parameters) }
  const route = template.replace(/\{(\w+)\}/g, (_, parameter: string) => {
    const value = String(rest[parameter])
    delete rest[parameter]
    // Only `path` keeps its slashes: "章/a b?.tex" becomes "%E7%AB%A0/a%20b%3F.tex", while the
    // document id "a/../b" becomes "a%2F..%2Fb" and stays one segment.
    return (parameter === "path" ? value.split("/") : [value]).map(encodeURIComponent).join("/")
  })
  const [path, body] = method === "GET" ? [route + queryOf(rest), undefined] : [route, rest]
  return { name, group: groupOf(name), effect, response, method, path, body }
}

function parametersOf(name: CapabilityName, input: unknown): JsonRecord {
  const { beforeCheck, afterCheck, guidance } = specialCases[name] ?? {}
  const value = beforeCheck ? beforeCheck(input) : input
  const parameters = parseInput(schemaOf(name), value, "Quorvel能力参数不符合目录要求", guidance)
  return afterCheck ? afterCheck(parameters) : parameters
}

/**
 * Skips undefined, which would otherwise be sent as the word "undefined". `{ project_id:
 * undefined, limit: 5 }` gives "?limit=5", and no values give "" without a question mark.
 */
function queryOf(parameters: JsonRecord) {
  const query = new URLSearchParams()
  for (const [name, value] of Object.entries(parameters)) if (value !== undefined) query.set(name, String(value))
  return query.size > 0 ? `?${query}` : ""
}

/**
 * One of the two is enough, but an empty `batch_id` counts as missing.
 */
function requireEdits(parameters: JsonRecord) {
  if (!parameters["batch_id"] && !parameters["block_ids"]) throw new Error("必须指定修改批次或块编号")
  return parameters
}

/**
 * `{ kind: "面上", year: 1 }` becomes `{ year: 1, info_type: "面上" }`; the other parameters stay as
 * they are.
 */
function kindAsInfoType(parameters: JsonRecord) {
  const { kind, ...filters } = recordOf(parameters["filters"])
  return { ...parameters, filters: { ...filters, info_type: kind } }
}
