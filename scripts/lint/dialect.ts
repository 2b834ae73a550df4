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
  readonly parent?: Node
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
function path(context: Context) {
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
function functions(context: Context) {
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
function pairs(context: Context) {
  const { text } = context.sourceCode
  const source = ({ range }: Node) => text.slice(...range)
  return {
    VariableDeclaration: (statement: Declaration) => {
      const [variable, ...more] = statement.declarations
      if (!variable || more.length > 0 || variable.id.type !== "ArrayPattern") return
      if (statement.parent?.type === "ForStatement") return
      const isConstant = variable.init?.type === "TSAsExpression" && source(variable.init).endsWith("as const")
      const list = isConstant ? variable.init?.expression : variable.init
      if (list?.type !== "ArrayExpression") return
      const names = variable.id.elements ?? []
      const values = list.elements ?? []
      if (names.every((name) => name?.type === "Identifier") && values.every((value) => value && isPlain(value))) return
      const canSplit =
        names.length === values.length &&
        !variable.id.typeAnnotation &&
        [...names, ...values].every((element) => element && !/^(Spread|Rest|Assignment)/.test(element.type)) &&
        !/\/[/*]/.test(between(text, list, values))
      const isExported = statement.parent?.type === "ExportNamedDeclaration"
      const lines = names.map((name, index) => {
        const value = values[index]
        if (!name || !value) return ""
        const constant = isConstant && /^(Object|Array)Expression$/.test(value.type) ? " as const" : ""
        const start = isExported && index > 0 ? "export " : ""
        return `${start}${statement.kind} ${source(name)} = ${source(value)}${constant}`
      })
      context.report({
        message: "Give each value a statement of its own.",
        node: variable.id,
        fix: (fixer) => (canSplit ? fixer.replaceTextRange(statement.range, lines.join("\n")) : null)
      })
    }
  }
}

/** What stands between the elements of a list. */
function between(text: string, list: Node, elements: readonly (Node | null)[]) {
  const ends = [list.range[0], ...elements.map((element) => element?.range[1] ?? 0)]
  const starts = [...elements.map((element) => element?.range[0] ?? 0), list.range[1]]
  return ends.map((end, index) => text.slice(end, starts[index])).join("")
}

function isPlain(value: Element): boolean {
  if (value.type === "MemberExpression") return Boolean(value.object && isPlain(value.object))
  return ["Identifier", "Literal", "UnaryExpression", "ThisExpression"].includes(value.type)
}

export default {
  meta: { name: "dialect" },
  rules: {
    path: { meta: { fixable: "code" }, create: path },
    functions: { meta: { fixable: "code" }, create: functions },
    pairs: { meta: { fixable: "code" }, create: pairs }
  }
}
