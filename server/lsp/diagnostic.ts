// What language servers find in files, and how a model reads it.

export interface Position {
  readonly line: number
  readonly character: number
}

/** As the server sent it, with whatever further fields. Lines and characters count from 0. */
export interface Diagnostic {
  readonly range: { readonly start: Position }
  /** 1 is an error, 4 a hint. */
  readonly severity?: number
  readonly code?: string | number
  readonly source?: string
  readonly message: string
}

/** By the path of their file. */
export type Diagnostics = Readonly<Record<string, readonly Diagnostic[]>>

const MAX_PER_FILE = 20

export const isError = ({ severity }: Diagnostic) => severity === 1

/** Empty when there are no errors: warnings and hints would only distract. */
export function report(file: string, diagnostics: readonly Diagnostic[]) {
  const errors = diagnostics.filter(isError)
  if (errors.length === 0) return ""
  const lines = errors
    .slice(0, MAX_PER_FILE)
    .map(({ range: { start }, message }) => `ERROR [${start.line + 1}:${start.character + 1}] ${message}`)
  if (errors.length > MAX_PER_FILE) lines.push(`... and ${errors.length - MAX_PER_FILE} more`)
  return [`<diagnostics file="${file}">`, ...lines, "</diagnostics>"].join("\n")
}

/** The first of each kind, in their order. */
function dedupeDiagnostics(diagnostics: readonly Diagnostic[]) {
  const kinds = Map.groupBy(diagnostics, ({ code, severity, message, source, range }) =>
    JSON.stringify({ code, severity, message, source, range })
  )
  return Array.from(kinds.values(), ([first]) => first!)
}

/** Joins lists that may concern the same files. */
export function byFile(lists: readonly (readonly [path: string, readonly Diagnostic[]])[]) {
  const joined = new Map<string, readonly Diagnostic[]>()
  for (const [path, list] of lists) joined.set(path, [...(joined.get(path) ?? []), ...list])
  return new Map(Array.from(joined, ([path, list]) => [path, dedupeDiagnostics(list)]))
}
