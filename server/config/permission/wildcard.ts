// Matches patterns with "*" and "?", for permissions, commands, paths and policies.

import { platform } from "node:os"

const compiled = new Map<string, RegExp>()

function compile(pattern: string, ignoreCase: boolean) {
  const source = pattern
    .replaceAll("\\", "/")
    .replace(/[.+^${}()|[\]]/g, "\\$&")
    .replaceAll("*", ".*")
    .replaceAll("?", ".")
    // "git *" also matches "git".
    .replace(/ \.\*$/, "( .*)?")
  return new RegExp(`^${source}$`, ignoreCase ? "siu" : "su")
}

function match(input: string, pattern: string, os: NodeJS.Platform = platform()) {
  const key = `${os}:${pattern}`
  let expression = compiled.get(key)
  if (expression === undefined) {
    expression = compile(pattern, os === "win32")
    if (compiled.size >= 1000) compiled.clear()
    compiled.set(key, expression)
  }
  return expression.test(input.replaceAll("\\", "/"))
}

export const Wildcard = { match }
