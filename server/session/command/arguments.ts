// Splits the arguments of a slash command, and assigns them to the placeholders of its template.

/** "$0" is no placeholder: it names no argument, and prices and formulas may begin with it. */
export const placeholder = /\$(?:ARGUMENTS|[1-9]\d*)/g

export interface Value {
  readonly text: string
  /** The single arguments in the text. */
  readonly words: readonly string[]
}

/** Quotation marks group words only if they enclose whole ones, so that "don't" and 5" stay unchanged. */
export const splitArguments = (typed: string) =>
  Array.from(
    typed.matchAll(/(?:"([^"]*)"|'([^']*)'|“([^”]*)”)(?=\s|$)|\S+/g),
    ([whole, double, single, curly]) => double ?? single ?? curly ?? whole
  )

/**
 * Returns a function for the value of each placeholder. The one with the highest number gets all remaining arguments.
 */
export function valuesFor(template: string, typed: string) {
  const all = splitArguments(typed)
  const highest = Math.max(0, ...(template.match(placeholder) ?? []).map((name) => Number(name.slice(1)) || 0))
  return (name: string): Value => {
    if (name === "$ARGUMENTS") return { text: typed, words: all }
    const position = Number(name.slice(1))
    const words = all.slice(position - 1, position === highest ? undefined : position)
    return { text: words.join(" "), words }
  }
}
