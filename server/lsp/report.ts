// The errors of a file, as a model reads them.

import { type Diagnostic } from "#server/lsp/lsp.ts"

const maxErrors = 20

/** Empty when there are none: warnings and hints would only distract. */
export const report = (file: string, diagnostics: ReadonlyArray<Diagnostic>) => {
  const errors = diagnostics.filter(({ severity }) => severity === 1)
  if (errors.length === 0) return ""
  const lines = errors
    .slice(0, maxErrors)
    .map(({ range: { start }, message }) => `ERROR [${start.line + 1}:${start.character + 1}] ${message}`)
  if (errors.length > maxErrors) lines.push(`... and ${errors.length - maxErrors} more`)
  return [`<diagnostics file="${file}">`, ...lines, "</diagnostics>"].join("\n")
}
