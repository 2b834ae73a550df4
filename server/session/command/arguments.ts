// What is typed behind a command, and what each placeholder of its template gets of it.

/** "$0" is none: it names no argument, and prices and formulas begin with it. */
export const placeholder = /\$(?:ARGUMENTS|[1-9]\d*)/g

export interface Value {
  readonly text: string
  /** The arguments of which the text consists. */
  readonly words: readonly string[]
}

/** Quotation marks group only where they enclose whole words, so that "don't" and 5" stay as they are. */
export const splitArguments = (typed: string) =>
  Array.from(
    typed.matchAll(/(?:"([^"]*)"|'([^']*)'|“([^”]*)”)(?=\s|$)|\S+/g),
    ([whole, double, single, curly]) => double ?? single ?? curly ?? whole
  )

/** The highest number of a template takes all arguments that are left. */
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
