// Describes the tools to the model, as far as there is room in the request.

import { jsdoc } from "#server/codemode/tool/render.ts"
import { searchDescription, type SearchIndex } from "#server/codemode/tool/search.ts"

/** The part of the description that doesn't depend on the tools. */
export const instructions = `Runs a short JavaScript or TypeScript program that calls tools of the connected MCP servers. Use it to make many calls at once, to go through lists, and to return only what matters of large results.

- Call a tool with one input object and await it: \`const page = await tools.library.find({ title: "…" })\`. Several run side by side: \`await Promise.all(titles.map((title) => tools.library.find({ title })))\`. A failed call throws; try and catch work. What comes as \`unknown\` is mostly text.
- \`Object.keys(tools)\` lists the namespaces, \`await tools.$codemode.search({ query })\` finds tools and their signatures.
- Finish with \`return\` and plain data. Lines of console.log come with the result. Both are cut when they are long.
- There are no imports, files, timers, classes or network functions.
- It differs from JavaScript in a few points: sort, reverse and Object.assign return a new value and leave the old one as it was; an async function gives its value at once, without a promise; Promise.race cancels the calls that lose; dates become ISO texts.`

/**
 * `budget` is in characters. Short descriptions come first, so that most tools are included. Scripts can search for the
 * others.
 */
export function catalogText(index: SearchIndex, budget: number, configuredNames: Readonly<Record<string, string>>) {
  const entries = index.map(({ namespace, description }) => ({
    namespace,
    text: `${jsdoc(description.description, [], "")}${description.signature}`
  }))
  // Holds the entry objects themselves, not their texts, so two tools with equal texts stay
  // distinct. The grouping below passes on the same objects, which is why the lookup works.
  const shown = new Set<(typeof entries)[number]>()
  let remainingLength = budget
  // Sorts a copy, so the sections below still list the tools in the order of the index.
  for (const entry of entries.toSorted((one, other) => one.text.length - other.text.length)) {
    remainingLength -= entry.text.length
    // Later entries are at least as long, so none of them could fit either. With a budget of 100
    // and lengths of 30, 50 and 60, the rest goes 70, 20, -40, and two are shown. Headings, hints
    // and blank lines aren't counted.
    if (remainingLength < 0) break
    shown.add(entry)
  }

  // Groups all entries, not just the shown ones, so a namespace without room for any tool still
  // gets its heading and hint.
  const namespaces = Map.groupBy(entries, ({ namespace }) => namespace)
  const sections = Array.from(namespaces, ([namespace, tools]) => {
    const texts = tools.filter((tool) => shown.has(tool)).map(({ text }) => text)
    const others = tools.length - texts.length
    const hint =
      others === 0 ? [] : [`${others} more: tools.$codemode.search({ namespace: ${JSON.stringify(namespace)} })`]
    const configured = configuredNames[namespace] ?? namespace
    // Scripts must use the namespace, so it is added in parentheses where the configured name
    // differs.
    const heading = configured === namespace ? namespace : `${configured} (${namespace})`
    return [`## ${heading}`, ...texts, ...hint].join("\n")
  })
  return ["Tools in scripts:", searchDescription.signature, ...sections].join("\n\n")
}
