/*
 * Builds the paper search tool, whose sources and description depend on whether a cloud is
 * connected. A call asks for read permission with the query, then sends the search through the
 * client with the account and abort signal of the call. The hits then go two ways: as one flat
 * list to the page, and grouped by source to the model.
 */
import * as z from "zod/mini"
import { withoutAbsent } from "#common/json.ts"
import { citable, CITING } from "#desktop/cloud/knowledge/citation.ts"
import { paperSearchInput, PUBLIC_SOURCES } from "#desktop/cloud/papers/query.ts"
import { MODEL_EXCERPT_LIMIT } from "#desktop/cloud/papers/result.ts"
import { askToRead, tool } from "#desktop/plugin/tool/tool.ts"

/**
 * Taking the years from the client's own schema keeps the tool's bounds equal to those of the
 * search.
 */
const { from_year, to_year } = paperSearchInput.shape
const SOURCES = PUBLIC_SOURCES.join(" and ")

/** With a cloud, the search also covers other sources than the public ones. */
export const papersTool = ({ hasCloud }: { hasCloud: boolean }) =>
  tool({
    description: `Searches academic papers by their metadata, at ${SOURCES}${hasCloud ? ", and in the sources of the account" : ""}. ${SOURCES} know papers by their English titles and abstracts: search them in English. A query that is only 《a title》 looks for that paper. For any other, ${SOURCES} give their newest papers first: name years to find older ones. With AND and OR, put a phrase in quotes. limit counts for each source.
${CITING} A source with an error was not searched: that is not the same as no results. not_found names what a source doesn't know: words that it has left out, and quoted phrases that it has split into words.`,
    args: {
      query: z.string().check(z.trim(), z.minLength(1), z.maxLength(1000)),
      sources: z.optional(
        z.array(hasCloud ? z.string() : z.enum(PUBLIC_SOURCES)).check(z.minLength(1), z.maxLength(20))
      ),
      limit: z.optional(z.int().check(z.minimum(1), z.maximum(20))),
      from_year,
      to_year
    },
    ask: ({ query }) => askToRead("papers:search", { query }),
    async call(query, { client, options, publish }) {
      // A source that fails while another answers stays in the result with its error. The call
      // throws only if no source is left without an error or with items.
      const found = await client.searchPapers(withoutAbsent(query), options)
      // An empty result would look as if there were no papers.
      if (found.sources.every(({ items, error }) => error && items.length === 0))
        throw new Error(found.sources.map(({ source, error }) => `${source}：${error}`).join("\n"))
      // The page shows longer excerpts than the model gets.
      const rows = found.sources.flatMap(({ source, items }) => items.map((item) => ({ source, ...item })))
      publish({ citations: citable(rows) })
      // `total` counts the rows of all sources together: 20 from one and 5 from another give 25.
      return citable({ ...found, total: rows.length }, MODEL_EXCERPT_LIMIT)
    }
  })
