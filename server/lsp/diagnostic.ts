// Diagnostics of language servers, and their text form for the model.

export interface Position {
  readonly line: number
  readonly character: number
}

/** May have further fields, as the server sent them. Lines and characters start at 0. */
export interface Diagnostic {
  readonly range: { readonly start: Position }
  /** From 1 (error) to 4 (hint). */
  readonly severity?: number
  readonly code?: string | number
  readonly source?: string
  readonly message: string
}

/** Keys are file paths. */
export type Diagnostics = Readonly<Record<string, readonly Diagnostic[]>>

const MAX_PER_FILE = 20

export const isError = ({ severity }: Diagnostic) => severity === 1

/** Returns an empty string if there are no errors. Warnings and hints would only distract the model. */
export function formatErrors(file: string, diagnostics: readonly Diagnostic[]) {
  const errors = diagnostics.filter(isError)
  if (errors.length === 0) return ""
  const lines = errors
    .slice(0, MAX_PER_FILE)
    .map(({ range: { start }, message }) => `ERROR [${start.line + 1}:${start.character + 1}] ${message}`)
  if (errors.length > MAX_PER_FILE) lines.push(`... and ${errors.length - MAX_PER_FILE} more`)
  return [`<diagnostics file="${file}">`, ...lines, "</diagnostics>"].join("\n")
}

/** Removes duplicates, and keeps the order. */
function dedupeDiagnostics(diagnostics: readonly Diagnostic[]) {
  const kinds = Map.groupBy(diagnostics, ({ code, severity, message, source, range }) =>
    JSON.stringify({ code, severity, message, source, range })
  )
  return Array.from(kinds.values(), ([first]) => first!)
}

/** Merges lists of diagnostics by file. */
export function mergeByFile(lists: readonly (readonly [path: string, readonly Diagnostic[]])[]) {
  const joined = new Map<string, readonly Diagnostic[]>()
  for (const [path, list] of lists) joined.set(path, [...(joined.get(path) ?? []), ...list])
  return new Map(Array.from(joined, ([path, list]) => [path, dedupeDiagnostics(list)]))
}
