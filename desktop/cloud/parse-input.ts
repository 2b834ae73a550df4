import * as z from "zod/mini"
import chinese from "zod/v4/locales/zh-CN.js"
import { toolFailure } from "#common/tool/tool-failure.ts"

/** Returns the parsed value. Otherwise throws the complaint, followed by all issues in Chinese and the guidance. */
export function parseInput<Schema extends z.ZodMiniType>(
  schema: Schema,
  value: unknown,
  complaint: string,
  guidance?: string
): z.output<Schema> {
  const result = z.safeParse(schema, value, { error: chinese().localeError })
  if (result.success) return result.data
  const issues = result.error.issues.map(({ path, message }) => `${path.join(".")}: ${message}`).join("; ")
  throw toolFailure("invalid", `${complaint}：${issues}${guidance ? `。${guidance}` : ""}`)
}
