// Fills in the placeholders of a shell command in a template. Users paste arguments from anywhere, so they never become
// part of the command: they are passed in environment variables, whose values no shell parses.

import { placeholder, type Value } from "#server/session/command/arguments.ts"

interface ShellLine {
  readonly line: string
  readonly environment: Readonly<Record<string, string>>
}

/** The quotes and brackets that can enclose a placeholder. */
type Enclosure = "'" | '"' | "(" | "(("

const token = new RegExp(String.raw`${placeholder.source}|\$?\(\(?|\\[^']|[)'"\\]`, "g")
const comparison = String.raw`\s+-(?:eq|ne|lt|le|gt|ge)\s+`
/** Matches at a placeholder that is compared as a number. */
const operand = new RegExp(String.raw`(?<=${comparison}["']?)|\$\w+["']?${comparison}`, "y")

export function shellLine(written: string, valueOf: (name: string) => Value, isPowerShell = false): ShellLine {
  const environment: Record<string, string> = {}
  const enclosures: Enclosure[] = []
  let escapedAt = -1

  const addVariable = (value: string) => {
    const name = `KESTRUNE_ARGUMENT_${Object.keys(environment).length + 1}`
    environment[name] = value
    return isPowerShell ? `\${env:${name}}` : `$${name}`
  }

  const fill = ({ text, words }: Value, at: number) => {
    // Shells evaluate the values of variables in arithmetic and in comparisons in double brackets, so only numbers are
    // safe there.
    operand.lastIndex = at
    const isCompared = written.lastIndexOf("[[", at) > written.lastIndexOf("]]", at) && operand.test(written)
    if (enclosures.includes("((") || isCompared) return /^-?\d+$/.test(text) ? text : ""
    if (enclosures.at(-1) === "'") return `'"${addVariable(text)}"'`
    // The empty quotes separate the variable's name from the text that follows.
    if (enclosures.at(-1) === '"') return addVariable(text) + (isPowerShell ? "" : '""')
    return words.map((word) => `"${addVariable(word)}"`).join(" ")
  }

  const line = written.replace(token, (found, at: number) => {
    if (/^\$\w/.test(found)) return fill(valueOf(found), at)
    // Within single quotes, a backslash escapes nothing, not even the closing quote.
    if (found === "\\" && enclosures.at(-1) !== "'") escapedAt = at + 1
    else if (at !== escapedAt) trackEnclosure(enclosures, found)
    return found
  })
  return { line, environment }
}

function trackEnclosure(enclosures: Enclosure[], sign: string) {
  const inner = enclosures.at(-1)
  if (sign === inner && (sign === "'" || sign === '"')) return void enclosures.pop()
  if (inner === "'" || (inner === '"' && !sign.startsWith("$"))) return
  if (sign === "'" || sign === '"') enclosures.push(sign)
  else if (sign.endsWith("((")) enclosures.push("((", "((")
  else if (sign.endsWith("(")) enclosures.push("(")
  else if (sign === ")") enclosures.pop()
}
