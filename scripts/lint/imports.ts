// The linter's own rule: code is imported by its path from the project's root, so that a search finds every importer and a
// moved file keeps its own imports.

import { relative, resolve, sep } from "node:path"
import { dirname, join } from "node:path/posix"

const ROOT = resolve(import.meta.dirname, "../..")

interface Node {
  readonly range: [number, number]
  readonly value?: unknown
}

interface Fixer {
  replaceTextRange(range: [number, number], text: string): unknown
}

interface Context {
  filename: string
  report(diagnostic: { message: string; node: Node; fix(fixer: Fixer): unknown }): void
}

function create(context: Context) {
  const folder = dirname(relative(ROOT, context.filename).replaceAll(sep, "/"))
  const check = ({ source }: { source: Node | null }) => {
    if (typeof source?.value !== "string" || !/^\..*\.tsx?$/.test(source.value)) return
    const path = join(folder, source.value)
    // The settings of tools lie in the root, which has no name of its own.
    if (folder === "." || !path.includes("/")) return
    const name = `"#${path}"`
    context.report({
      message: `Import ${name}.`,
      node: source,
      fix: (fixer) => fixer.replaceTextRange(source.range, name)
    })
  }
  return {
    ImportDeclaration: check,
    ImportExpression: check,
    TSImportType: check,
    ExportNamedDeclaration: check,
    ExportAllDeclaration: check
  }
}

export default { meta: { name: "imports" }, rules: { path: { meta: { fixable: "code" }, create } } }
