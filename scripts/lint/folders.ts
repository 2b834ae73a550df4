// Lint rules for the folders: within a process, a folder may import only those before it, and the processes share only
// common/. The pages get only types from common/records/. A file of theirs must have a name that says which feature it
// belongs to.

import { relative, resolve, sep } from "node:path"
import { dirname, join } from "node:path/posix"

/** `docs/development.md` describes the folders. Those that are not listed, such as desktop/host, can't be imported. */
const ORDER: Record<string, string> = {
  common: "",
  server: "runtime config llm provider history project lsp mcp tool codemode session http",
  desktop: "cloud local plugin shell workbench browser approval",
  renderer:
    "kit platform sync state content terminal dialogs prompt timeline session " +
    "latex documents knowledge browser workbench layout app"
}

/** Tests may import anything that they test, and the gallery shows samples of everything. */
const TEST = /\.test\.tsx?$|^renderer\/(test|gallery)\//

/**
 * Names that say what a file does, but not for which feature. Dozens of files would share them. In the kit, they are
 * the feature itself.
 */
const ROLE_ONLY_NAME =
  /^renderer\/(?!kit\/|test\/).*\/(actions|content|context|controller|dialog|dock|frame|list|menu|page|panel|row|rows|state|store|tab|view)\.tsx?$/

const ROOT = resolve(import.meta.dirname, "../..")

/** The files of the server that load with the first request to the second runtime. */
const SECOND_RUNTIME = /^server\/(second-runtime\.ts|.*\/v2\/)/

/** The schemas need Effect, which is too large for the pages. They may import whatever else is in common/. */
const WITHOUT_EFFECT = /^(renderer|common\/(?!records\/))/
const NEEDS_EFFECT = /^(common\/records\/|effect(\/|$))/

interface Import {
  source: { value?: unknown } | null
  importKind?: string
  exportKind?: string
}

interface Context {
  filename: string
  report(diagnostic: { message: string; node: unknown }): void
}

function createOrderRule(context: Context) {
  const file = relative(ROOT, context.filename).replaceAll(sep, "/")
  if (TEST.test(file) || ORDER[file.split("/", 1)[0]!] === undefined) return {}
  const check = ({ source, importKind, exportKind }: Import) => {
    if (typeof source?.value !== "string") return
    const isType = importKind === "type" || exportKind === "type"
    const message = importError(file, source.value) ?? (isType ? undefined : effectError(file, source.value))
    if (message) context.report({ message, node: source })
  }
  return {
    ImportDeclaration(node: Import) {
      check(node)
      const isSecond = SECOND_RUNTIME.test(String(node.source?.value).slice(1))
      if (isSecond && node.importKind !== "type" && !SECOND_RUNTIME.test(file)) {
        context.report({ message: "Load the second runtime's files with import(), or move what both need.", node })
      }
    },
    ImportExpression: check,
    ExportNamedDeclaration: check,
    ExportAllDeclaration: check
  }
}

function createNameRule(context: Context) {
  const file = relative(ROOT, context.filename).replaceAll(sep, "/")
  if (!ROLE_ONLY_NAME.test(file)) return {}
  const message = "Name the file for its feature too, as in browse-controller.ts."
  return { Program: (node: unknown) => context.report({ message, node }) }
}

export default {
  meta: { name: "folders" },
  rules: { order: { create: createOrderRule }, name: { create: createNameRule } }
}

function importError(file: string, imported: string) {
  const isPackage = !/^[.#]/.test(imported)
  const path = imported.startsWith("#") ? imported.slice(1) : join(dirname(file), imported)
  const [process = "", folder = "", ...subpath] = file.split("/")
  const [otherProcess = "", otherFolder = ""] = path.split("/")
  if (isPackage || path === "package.json" || otherProcess === "common") return undefined
  if (otherProcess !== process) return `${process}/ can import only common/ besides itself.`
  // A file directly in the folder of its process may import everything.
  if (subpath.length === 0 || folder === otherFolder) return undefined
  const order = ORDER[process]!.split(" ")
  const before = order.slice(0, Math.max(0, order.indexOf(folder)))
  return before.includes(otherFolder)
    ? undefined
    : `${process}/${folder}/ can import only ${before.join(", ") || "itself"}.`
}

function effectError(file: string, imported: string) {
  const bringsEffect = WITHOUT_EFFECT.test(file) && NEEDS_EFFECT.test(imported.replace("#", ""))
  return bringsEffect ? "Import only types from here: a value would bring Effect into the pages." : undefined
}
