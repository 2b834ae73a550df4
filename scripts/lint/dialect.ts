// Lint rules for a uniform style. `oxlint --fix` corrects them.

import { relative, resolve, sep } from "node:path"
import { dirname, join } from "node:path/posix"

const ROOT = resolve(import.meta.dirname, "../..")

type Range = [number, number]

interface Node {
  readonly type: string
  readonly range: Range
}

interface Imported extends Node {
  readonly value?: unknown
}

interface Variable extends Node {
  readonly id: Node & { name?: string; typeAnnotation?: unknown }
  readonly init: (Node & { async?: boolean; body: Node }) | null
}

interface Element extends Node {
  readonly elements?: readonly (Element | null)[]
  readonly expression?: Element
  readonly object?: Element
  readonly typeAnnotation?: unknown
}

interface Declaration extends Node {
  readonly kind: string
  readonly declarations: readonly { readonly id: Element; readonly init: Element | null }[]
  readonly parent: Node
}

interface Context {
  readonly filename: string
  readonly sourceCode: { readonly text: string }
  report(problem: { message: string; node: Node; fix(fixer: Fixer): unknown }): void
}

interface Fixer {
  replaceTextRange(range: Range, text: string): unknown
}

/**
 * Imports name a file by its path from the root: a search finds every importer, and a moved file can keep its own
 * imports.
 */
function createPathRule(context: Context) {
  const folder = dirname(relative(ROOT, context.filename).replaceAll(sep, "/"))
  const check = ({ source }: { source: Imported | null }) => {
    if (typeof source?.value !== "string" || !/^\..*\.tsx?$/.test(source.value)) return
    const file = join(folder, source.value)
    // The settings of tools are in the root folder, for which no import alias exists.
    if (folder === "." || !file.includes("/")) return
    const name = `"#${file}"`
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

/** Functions of several statements are declared with `function`; arrows are for a single expression. */
function createFunctionsRule(context: Context) {
  const { text } = context.sourceCode
  const check = (statement: Node & { declarations?: Variable[] }) => {
    const [variable, ...more] = statement.declarations ?? []
    const arrow = variable?.init
    if (!variable || more.length > 0 || variable.id.typeAnnotation) return
    if (arrow?.type !== "ArrowFunctionExpression" || arrow.body.type !== "BlockStatement") return
    const head = text
      .slice(arrow.range[0], arrow.body.range[0])
      .replace(/^async\s*/, "")
      .replace(/=>\s*$/, "")
    const declared = `${arrow.async ? "async " : ""}function ${variable.id.name}${head}`
    context.report({
      message: `Declare it: function ${variable.id.name}.`,
      node: variable.id,
      fix: (fixer) => fixer.replaceTextRange([statement.range[0], arrow.body.range[0]], declared)
    })
  }
  return {
    Program: ({ body }: { body: (Node & { declaration?: Node | null })[] }) => {
      for (const statement of body) check(statement.declaration ?? statement)
    }
  }
}

/**
 * `const [language, dialog] = [useLanguage(), useDialog()]` makes the reader count. Only plain names and values may
 * stand so: `let [row, column] = [0, 0]`.
 */
function createPairsRule(context: Context) {
  const source = ({ range }: Node) => context.sourceCode.text.slice(...range)
  return {
    VariableDeclaration: ({ kind, declarations, range, parent }: Declaration) => {
      const { id, init } = declarations[0]!
      const list = init?.type === "TSAsExpression" ? init.expression : init
      if (id.type !== "ArrayPattern" || list?.type !== "ArrayExpression" || parent.type === "ForStatement") return
      const names = id.elements ?? []
      const values = list.elements ?? []
      if (names.every((name) => name?.type === "Identifier") && values.every(isPlain)) return
      const lines = names.map(
        (name, index) => name && values[index] && `${kind} ${source(name)} = ${source(values[index])}`
      )
      // A type, a default value, a comment or an export has to be moved by hand.
      const isSimple = list === init && parent.type !== "ExportNamedDeclaration" && !id.typeAnnotation
      const canSplit =
        isSimple && lines.every(Boolean) && !/\/[/*]|\.\.\./.test(source(list)) && !source(id).includes("=")
      context.report({
        message: "Give each value a statement of its own.",
        node: id,
        fix: (fixer) => (canSplit ? fixer.replaceTextRange(range, lines.join("\n")) : null)
      })
    }
  }
}

function isPlain(value: Element | null | undefined): boolean {
  if (value?.type === "MemberExpression") return isPlain(value.object)
  return ["Identifier", "Literal", "UnaryExpression", "ThisExpression"].includes(value?.type ?? "")
}

export default {
  meta: { name: "dialect" },
  rules: {
    path: { meta: { fixable: "code" }, create: createPathRule },
    functions: { meta: { fixable: "code" }, create: createFunctionsRule },
    pairs: { meta: { fixable: "code" }, create: createPairsRule }
  }
}
