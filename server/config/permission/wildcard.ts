// Matches patterns with "*" and "?", for permissions, commands, paths and policies.

import { platform } from "node:os"
import { holdsKeys } from "#common/safety/protected-file.ts"

/** Matches the files that hold keys or passwords, whose names no wildcards describe. */
export const keyFiles = "*<files with keys>*"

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
  if (pattern === keyFiles) return holdsKeys(input)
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
