// The tool that searches the web.

import { Effect, Schema } from "effect"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import { define } from "#server/tool/define.ts"
import type { ToolContext } from "#server/tool/tool.ts"
import {
  addressOf,
  callProvider,
  selectWebSearchProvider,
  webSearchProviders
} from "#server/tool/web/search-provider.ts"

const template = `Searches the web, and gives passages of the pages found with their addresses.

- Use it for what is newer than your knowledge, and to check a fact or a source. Read a whole page with webfetch.
- Write the query as a phrase that the page would hold. For literature, search in English as well.
- It is {{year}} now: name this year when you look for what is recent.
- The query goes to an outside service. Put no unpublished text or data of the user into it.`

export const description = () => template.replace("{{year}}", String(new Date().getFullYear()))

export const parameters = Schema.Struct({
  query: Schema.String.annotate({ description: "Websearch query" }),
  numResults: Schema.optionalKey(
    Schema.Finite.annotate({ description: "Number of search results to return (default: 8)" })
  )
})

export const nothingFound = "No search results found. Please try a different query."

export const WebSearchTool = define(
  "websearch",
  Effect.map(RuntimeFlags, ({ enableExa: exa, enableParallel: parallel }) => ({
    get description() {
      return description()
    },
    parameters,
    execute: Effect.fnUntraced(function* (args: typeof parameters.Type, context: ToolContext) {
      const { query } = args
      const provider = selectWebSearchProvider(context.sessionID, { exa, parallel })
      const { label } = webSearchProviders[provider]
      // Fails for an invalid address before the user is asked.
      yield* addressOf(provider)
      yield* context.metadata({ title: `${label} "${query}"`, metadata: { provider } })
      yield* context.ask({ permission: "websearch", patterns: [query], always: ["*"], metadata: { ...args, provider } })
      const text = yield* callProvider(provider, args, context)
      return {
        title: `${label}: ${query}`,
        output: text ?? nothingFound,
        metadata: { provider }
      }
    })
  }))
)
