// Lists the exports that nobody imports, and those that only tests use. Part of `npm run check`.

import { execFileSync } from "node:child_process"
import { existsSync, readFileSync } from "node:fs"
import { dirname, join } from "node:path/posix"

const CHECKED = /^(common|server|desktop|renderer)\//
const TEST = /^(test|bench|renderer\/test)\/|\.test\.tsx?$/
const IMPORT = /(?:^(?:import|export) ([^"]*) from |(\bimport\([^"()]*))?"([.#][^"\s]*\/[^"\s]+)"/gm
const EXPORT =
  /^export (?:(?:declare|abstract|async|function\*?|const|let|class|interface|type) )+(\w+|\{[^}]*\}|\[[^\]]*\])/
/** In its comment, an export without a user says for whom it is kept. */
const PERMISSION = /\bMay be used by\b/

const listed = execFileSync("git", ["ls-files", "-co", "--exclude-standard", "*.ts", "*.tsx"], { encoding: "utf8" })
const paths = listed.split("\n").filter((path) => path && existsSync(path))
const files = new Map(paths.map((path) => [path, readFileSync(path, "utf8")]))

interface Importer {
  readonly path: string
  /** Contains the names that are imported. */
  readonly text: string
}

const everyFile: readonly Importer[] = [...files].map(([path, text]) => ({ path, text }))

/** A file that is loaded with `import()` may pass its exports on, so every other file counts as its importer. */
const importers = new Map<string, Importer[]>()
for (const [path, text] of files)
  for (const [, names, dynamicImport, name = ""] of text.matchAll(IMPORT)) {
    const target = name.startsWith("#") ? name.slice(1) : join(dirname(path), name)
    const found = dynamicImport
      ? everyFile.filter((file) => file.path !== target)
      : [{ path, text: names && !names.startsWith("*") ? names : text }]
    importers.set(target, [...(importers.get(target) ?? []), ...found])
  }

const problems = paths.filter((path) => CHECKED.test(path) && !TEST.test(path)).flatMap(findProblems)
if (problems.length > 0) console.error(problems.join("\n"))
process.exitCode = problems.length === 0 ? 0 : 1

function findProblems(path: string) {
  // Each comment is apart from the statement that it explains.
  const statements = files.get(path)!.split(/^(?=\w|\/[/*])/m)
  return statements.flatMap((statement, index) => {
    if (PERMISSION.test(statements[index - 1] ?? "")) return []
    return exportedNames(statement).flatMap((name) => {
      const pattern = new RegExp(`\\b${name}\\b`)
      const users = (importers.get(path) ?? []).filter(({ text }) => pattern.test(text))
      if (users.length === 0) return [`${path}: nobody imports ${name}`]
      // What the rest of its file uses may be exported for its test.
      const isUsed =
        users.some((user) => !TEST.test(user.path)) ||
        statements.some(
          (other) => !/^\/[/*]/.test(other) && !exportedNames(other).includes(name) && pattern.test(other)
        )
      return isUsed ? [] : [`${path}: only tests use ${name}. Delete it, or write "May be used by …" in its comment`]
    })
  })
}

function exportedNames(statement: string): readonly string[] {
  return EXPORT.exec(statement)?.[1]?.match(/\w+(?=,|\s*[\]}]|$)/g) ?? []
}
