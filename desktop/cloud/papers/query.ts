// The parameters of a paper search.

import * as z from "zod/mini"
import { parseInput } from "#desktop/cloud/parse-input.ts"

export type PaperQuery = z.output<typeof paperSearchInput>

export const PUBLIC_SOURCES = ["arxiv", "pubmed"] as const
export type PublicSource = (typeof PUBLIC_SOURCES)[number]

const year = () => z.optional(z.int().check(z.minimum(1000), z.maximum(9999)))

/** Accepts additional parameters, because the service knows more than these. */
export const paperSearchInput = z
  .looseObject({
    query: z.string().check(z.regex(/\S/, "不能为空"), z.maxLength(1000)),
    sources: z._default(z.array(z.string().check(z.regex(/^\w{1,40}$/))).check(z.minLength(1), z.maxLength(20)), [
      ...PUBLIC_SOURCES
    ]),
    /** The limit for each source. */
    limit: z._default(z.int().check(z.minimum(1), z.maximum(20)), 10),
    from_year: year(),
    to_year: year()
  })
  .check(z.refine(({ from_year = 0, to_year = 9999 }) => from_year <= to_year, "from_year 晚于 to_year"))

export const readPaperQuery = (value: unknown): PaperQuery => parseInput(paperSearchInput, value, "论文检索参数无效")

/** Returns the title if the query is nothing but one: in 《…》, or after a word such as "title:". */
export function paperTitleQuery(query: string) {
  const [, inMarks, afterWord] =
    /^\s*(?:《([^《》]+)》|(?:title|题名|标题|篇名|題名|標題)\s*[:：](.+))\s*$/is.exec(query) ?? []
  return (inMarks ?? afterWord)?.trim() || undefined
}
