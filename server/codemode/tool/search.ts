// Searches tools by words or by path, for scripts whose model hasn't seen all of them.

import { Effect, Schema } from "effect"
import {
  describeDefinition,
  type Description,
  inputProperties,
  toolExpression
} from "#server/codemode/tool/describe.ts"
import { collectDefinitions, makeToolDefinition, type ToolTree } from "#server/codemode/tool/tree.ts"

const PAGE_SIZE = 10

/**
 * Rejects negative numbers, so an offset can't count from the end of the list in `slice`.
 */
const Count = Schema.Int.check(Schema.isGreaterThanOrEqualTo(0))

/** Limited, because the search runs in the server and blocks it. */
const Query = Schema.String.check(Schema.isMaxLength(1000))

/**
 * Every field is optional, so an empty input lists the first page of all described tools.
 */
const SearchInput = Schema.Struct({
  query: Schema.optional(Query.annotate({ description: "Words, or the path of a tool" })),
  namespace: Schema.optional(Schema.String.annotate({ description: "Search only in this namespace" })),
  limit: Schema.optional(Schema.Int.check(Schema.isGreaterThan(0)).annotate({ default: PAGE_SIZE })),
  offset: Schema.optional(Count)
})

const SearchItem = Schema.Struct({ path: Schema.String, description: Schema.String, signature: Schema.String })

const SearchOutput = Schema.Struct({
  items: Schema.Array(SearchItem),
  remaining: Count,
  next: Schema.NullOr(Schema.Struct({ offset: Count }))
})

interface Entry {
  /**
   * The path without its last name: "library" for "library.get_pages", and an empty string for a
   * tool at the top level.
   */
  readonly namespace: string
  readonly description: Description
  /** The names and descriptions of the tool's input, in lower case. */
  readonly searchText: string
}
export type SearchIndex = readonly Entry[]

/**
 * Tools that are plain functions have no definition, so they are not in the index and a search
 * can't find them.
 */
export const searchIndex = (tree: ToolTree): SearchIndex =>
  collectDefinitions(tree).map(([path, definition]) => ({
    namespace: path.slice(0, Math.max(0, path.lastIndexOf("."))),
    description: describeDefinition(path, definition),
    searchText: inputProperties(definition)
      .map(({ name, description = "" }) => `${name} ${description}`)
      .join("\n")
      .toLowerCase()
  }))

/** The tool that scripts call as `tools.$codemode.search`. */
export const searchTool = (index: SearchIndex) =>
  makeToolDefinition({
    description: "Finds tools by words or by path, and gives their signatures.",
    input: SearchInput,
    output: SearchOutput,
    run: (input: typeof SearchInput.Type) => Effect.sync(() => search(index, input))
  })

/**
 * The index can be empty, because the description and the schemas don't depend on it.
 */
export const searchDescription = describeDefinition("$codemode.search", searchTool([]))

function search(index: SearchIndex, input: typeof SearchInput.Type): typeof SearchOutput.Type {
  const { query = "", namespace, limit = PAGE_SIZE, offset = 0 } = input
  // The namespace must match exactly, so tools in namespaces nested below it are not included.
  const scope = namespace === undefined ? index : index.filter((entry) => entry.namespace === namespace)
  const found = rankTools(scope, query.trim())
  const page = found.slice(offset, offset + limit)
  // With 2 tools found and an offset of 9, the page is empty and the difference is -7, so it is
  // raised to 0.
  const remaining = Math.max(0, found.length - offset - page.length)
  return {
    items: page.map(({ description }) => ({ ...description, path: toolExpression(description.path) })),
    remaining,
    next: remaining > 0 ? { offset: offset + page.length } : null
  }
}

function rankTools(scope: SearchIndex, query: string) {
  // Scripts write paths with "tools." in front, but the index stores them without it.
  const path = query.replace(/^tools\./, "")
  const exact = scope.find(
    ({ description }) => path !== "" && (description.path === path || toolExpression(description.path) === query)
  )
  // An exact path returns that tool alone, even if other tools contain the same words.
  if (exact) return [exact]

  const terms = tokenizeQuery(query).map(termForms)
  // Scores of all words are added up, so a tool needs to match only one of them. Without any
  // words, all scores are 0, every tool stays, and the path alone decides the order.
  return scope
    .map((entry) => ({ ...entry, score: terms.reduce((total, forms) => total + score(entry, forms), 0) }))
    .filter((entry) => terms.length === 0 || entry.score > 0)
    .toSorted((one, other) => other.score - one.score || one.description.path.localeCompare(other.description.path))
}

/**
 * Each group counts once per word, however many spellings match. For "library.get_pages", the word
 * "get_pages" is the tool's name and also part of the path, which gives 20 + 8 = 28. "getPage" is
 * only part of the path and gives 8.
 */
function score({ description, searchText }: Entry, forms: readonly string[]) {
  const path = description.path.toLowerCase()
  const descriptionText = description.description.toLowerCase()
  const isName = forms.some((form) => path === form || path.endsWith(`.${form}`))
  const isIn = (text: string) => forms.some((form) => text.includes(form))
  return (isName ? 20 : 0) + (isIn(path) ? 8 : 0) + (isIn(descriptionText) ? 4 : 0) + (isIn(searchText) ? 2 : 0)
}

const words = new Intl.Segmenter("zh", { granularity: "word" })

/** Splits the query into words. Names of tools stay whole, and Chinese is split with a dictionary. */
const tokenizeQuery = (query: string) =>
  (query.match(/[\w$-]+|[^\s\p{P}\p{S}\w]+/gu) ?? []).flatMap((part) =>
    /^[\w$-]+$/.test(part) ? part : Array.from(words.segment(part), ({ segment }) => segment)
  )

/** Adds other spellings and the singular, so that "getPages" also finds "get_page". */
function termForms(term: string) {
  const lower = term.toLowerCase()
  // Needs the original capitals to find where words begin, so it can't start from `lower`.
  const snake = term.replace(/([a-z\d])([A-Z])/g, "$1_$2").toLowerCase()
  const spellings = [lower, snake, snake.replaceAll("_", "-")]
  // Removes a final "s" only after at least four characters, the last of which isn't an "s".
  // "papers" becomes "paper", while "gets" and "class" stay. The set drops spellings that turn out
  // the same.
  return [...new Set([...spellings, ...spellings.map((form) => form.replace(/(?<=\w{3}[^s])s$/, ""))])]
}
