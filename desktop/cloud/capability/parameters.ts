// Validates the parameters of capabilities.

import * as z from "zod/mini"
import { capabilities, type CapabilityName, type ParameterKind } from "#common/cloud/capabilities.ts"
import { isRecord } from "#common/json.ts"
import { LATEX_ENGINE_IDS } from "#common/latex/engine.ts"

export const LATEX_IMAGE_IMPORT_CALL =
  "请先用 writing.images 查到已有图片的 image_id，再以 {project_id, image_id} 调用 latex.image_import，回执中的 path 是它在项目里的位置。不要为了导入而重新生成图片"

export const IMAGE_GENERATION_POLICY =
  "生成图片会消耗金币：仅在用户明确要求新图片时调用，每个要求只调用一次。参数只有 prompt（画面与风格都写在其中）和可选的 size（auto 或 宽x高，例如 1024x1024）。结果未确认时先查询 writing.images，不要重复生成"

/**
 * Refuses "." and "..", which a URL resolves even if they are encoded: the signed-in request would reach another route.
 */
export const isSegment = (text: string) => text !== "" && text !== "." && text !== ".." && text.isWellFormed()
const isPath = (text: string) => text.split("/").every(isSegment)

const id = () => z.string().check(z.maxLength(200), z.refine(isSegment, "不是有效的编号"))

/**
 * The schema for each kind of parameter. Only `id`, `uuid`, `path` and `verdict` are safe in a route. They are built on
 * demand, because most starts call no capability.
 */
const schemas: Record<ParameterKind, () => z.ZodMiniType> = {
  id,
  ids: () => z.array(id()).check(z.minLength(1)),
  uuid: () => z.guid(),
  path: () => z.string().check(z.maxLength(1000), z.refine(isPath, "必须是项目内的相对路径，不能含空段、“.”或“..”")),
  verdict: () => z.enum(["accept", "reject"]),
  name: () => z.string().check(z.trim(), z.minLength(1), z.maxLength(200)),
  text: () => z.string(),
  prompt: () => z.string().check(z.regex(/\S/, "不能为空")),
  count: () => z.int().check(z.positive()),
  offset: () => z.int().check(z.nonnegative()),
  engine: () => z.enum(LATEX_ENGINE_IDS),
  imageSize: () => z.string().check(z.regex(/^(auto|\d{2,4}x\d{2,4})$/)),
  filters: () => z.looseObject({ kind: z.string().check(z.minLength(1)) })
}

/** Refuses unknown parameters: ignoring one could do something else than the caller asked for. */
export function schemaOf(name: CapabilityName) {
  const members = Object.entries(capabilities[name].parameters).map(([parameter, kind]) => {
    const schema = schemas[kind.replace("?", "") as ParameterKind]()
    return [parameter, kind.endsWith("?") ? z.optional(schema) : schema] as const
  })
  return z.strictObject(Object.fromEntries(members))
}

/** Normalizes the size and the style, which models often write in other forms. */
export function imageGenerationParameters(value: unknown) {
  if (!isRecord(value)) return value
  const parameters = { ...value }
  const { size, style, prompt } = value
  if (typeof size === "string") {
    const plain = size.trim().toLowerCase()
    parameters["size"] = plain === "large" ? "auto" : plain.replace(/\s*[×x]\s*/g, "x")
  }
  if (typeof style === "string" && typeof prompt === "string" && prompt.trim()) {
    if (style.trim()) parameters["prompt"] = `${prompt.trim()}\n\n视觉风格：${style.trim()}`
    delete parameters["style"]
  }
  return parameters
}
