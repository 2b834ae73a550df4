// Removes the types from TypeScript code. Electron's Node lacks this function.

import { tsPlugin } from "@sveltejs/acorn-typescript"
import { type Node, type Options, parse, Parser, type Position } from "acorn"
import { isRecord } from "#common/json.ts"

const TypeScriptParser = Parser.extend(tsPlugin())

/** Returns JavaScript in which all code keeps its line and column. Throws the parser's errors with their position. */
export function withoutTypes(code: string, options: Options) {
  const program = parseTypes(code, options)
  if (program === undefined) return code
  const text = code.split("")
  const blank = (start: number, end: number) => {
    for (let at = start; at < end; at++) if (!lineEnd.test(text[at]!)) text[at] = " "
  }
  const eraser: Eraser = {
    code,
    blank,
    put: (at, sign) => (text[at] = sign),
    /** The semicolon keeps the next line from continuing the statement before. */
    eraseStatement: (node) => {
      const start = node.start + code.slice(node.start, node.end).search(/\S/)
      blank(node.start, node.end)
      text[start] = ";"
    },
    endStatement: (node) => {
      if (text[node.end - 1] !== " ") return
      let last = node.end - 1
      while (/\s/.test(text[last]!)) last--
      text[last + 1] = ";"
    }
  }
  visit(program as unknown as TypedNode, eraser)
  return text.join("")
}

interface Eraser {
  readonly code: string
  readonly blank: (start: number, end: number) => void
  readonly put: (at: number, sign: string) => void
  /** Replaces a statement by a semicolon. */
  readonly eraseStatement: (node: Node) => void
  /** Adds a semicolon after a statement that ended with a type. */
  readonly endStatement: (node: Node) => void
}

/** Returns undefined for plain JavaScript that the plugin can't parse, such as `a ? (b) : (c) => d`. */
function parseTypes(code: string, options: Options) {
  try {
    return TypeScriptParser.parse(code, options)
  } catch (error) {
    if (!(error instanceof SyntaxError) || !isJavaScript(code, options)) throw error
    return undefined
  }
}

function isJavaScript(code: string, options: Options) {
  try {
    return parse(code, options) !== undefined
  } catch {
    return false
  }
}

type TypedNode = Node & Readonly<Record<string, unknown>>

function visit(node: TypedNode, eraser: Eraser): void {
  const { code, blank } = eraser
  if (isOnlyType(node)) return eraser.eraseStatement(node)
  const refusal = unsupported[node.type]
  if (refusal !== undefined) throw syntaxError(refusal, node)

  const expression = node["expression"] as TypedNode
  switch (node.type) {
    case "TSAsExpression":
    case "TSSatisfiesExpression": {
      const word = node.type === "TSAsExpression" ? "as" : "satisfies"
      blank(code.lastIndexOf(word, (node["typeAnnotation"] as Node).start - 1), node.end)
      return visit(expression, eraser)
    }
    case "TSNonNullExpression":
      blank(node.end - 1, node.end)
      return visit(expression, eraser)
    case "TSTypeAssertion":
      // After "return", the expression on the next line would be ignored.
      if (lineEnd.test(code.slice(node.start, expression.start)))
        throw syntaxError("A type assertion of several lines", node)
      blank(node.start, code.indexOf(">", (node["typeAnnotation"] as Node).end) + 1)
      return visit(expression, eraser)
    case "TSInstantiationExpression":
      // TypeScript parses "a < b > -c" as comparisons.
      if (/^\s*[-+<>]/.test(code.slice(node.end))) return
      break
    case "TSTypeAnnotation":
      // "a?: string" and "a!: string"
      blank(node.start - (/[?!]\s*$/.exec(code.slice(0, node.start))?.[0].length ?? 0), node.end)
      return
    default:
      if (node.type.startsWith("TS")) return blank(node.start, node.end)
  }

  if (node.type.startsWith("Class")) eraseHeritage(node, eraser)
  if (/^(Method|Property)Definition$/.test(node.type)) eraseModifiers(node, eraser)
  if (node["optional"] === true && node.type === "Identifier") {
    const mark = code.indexOf("?", node.start)
    blank(mark, mark + 1)
  }
  const [first, second] = nodesIn(node["params"])
  if (first?.["name"] === "this") {
    blank(first.start, second?.start ?? first.end + (/^\s*,/.exec(code.slice(first.end))?.[0].length ?? 0))
  }
  for (const [key, value] of Object.entries(node)) {
    const isList = Array.isArray(value)
    for (const child of nodesIn(isList ? value : [value])) {
      if (key === "specifiers" && isType(child)) {
        blank(child.start, child.end + (/^\s*,/.exec(code.slice(child.end))?.[0].length ?? 0))
      } else if (!(key === "params" && child["name"] === "this")) visit(child, eraser)
      if (isList && (key === "body" || key === "consequent")) eraser.endStatement(child)
    }
  }
  if (node.type === "ArrowFunctionExpression") keepTogether(node, eraser)
}

/** Line breaks are not allowed before "=>" and after "async" or "return". Moves the parenthesis across them. */
function keepTogether({ typeParameters, returnType }: TypedNode, { code, blank, put }: Eraser) {
  const move = (from: number, to: number) => {
    put(to, code[from]!)
    blank(from, from + 1)
  }
  if (hasLines(code, typeParameters)) move(code.indexOf("(", typeParameters.end), typeParameters.start)
  if (hasLines(code, returnType)) move(code.lastIndexOf(")", returnType.start), returnType.end - 1)
}

const hasLines = (code: string, type: unknown): type is TypedNode =>
  isNode(type) && lineEnd.test(code.slice(type.start, type.end))
const lineEnd = /[\n\r\u2028\u2029]/

const nodesIn = (value: unknown): readonly TypedNode[] => (Array.isArray(value) ? value.filter(isNode) : [])
const isNode = (value: unknown): value is TypedNode => isRecord(value) && typeof value["type"] === "string"

const isType = (node: TypedNode) => node["importKind"] === "type" || node["exportKind"] === "type"

const declarations = new Set([
  "TSInterfaceDeclaration",
  "TSTypeAliasDeclaration",
  "TSDeclareFunction",
  "TSDeclareMethod",
  "TSIndexSignature"
])

/** Whether a statement or class member consists only of types. */
function isOnlyType(node: TypedNode): boolean {
  const isAbstract = node["abstract"] === true && !node.type.startsWith("Class")
  if (node["declare"] === true || isAbstract || declarations.has(node.type)) return true
  if (/^(Import|ExportNamed|ExportAll)Declaration$/.test(node.type) && isType(node)) return true
  const inner = node.type.startsWith("Export") ? node["declaration"] : node["value"]
  return /^Export|^MethodDefinition$/.test(node.type) && isNode(inner) && isOnlyType(inner)
}

function eraseHeritage(node: TypedNode, { code, blank }: Eraser) {
  if (code.startsWith("abstract", node.start)) blank(node.start, node.start + "abstract".length)
  const [first, ...others] = nodesIn(node["implements"])
  if (first !== undefined) blank(code.lastIndexOf("implements", first.start - 1), (others.at(-1) ?? first).end)
}

function eraseModifiers(node: TypedNode, { code, blank, put }: Eraser) {
  const key = node["key"] as Node
  for (const { index, 0: word } of code.slice(node.start, key.start).matchAll(modifier)) {
    blank(node.start + index, node.start + index + word.length)
    // Without the modifier, "['a'] = 1" would continue the line before.
    if (index === 0) put(node.start, ";")
  }
  if (node["optional"] !== true) return
  const mark = code.indexOf("?", key.end)
  blank(mark, mark + 1)
}
const modifier = /\b(public|private|protected|readonly|override)\b/g

/** Syntax that needs generated code and can't just be removed. */
const unsupported: Readonly<Record<string, string>> = {
  TSEnumDeclaration: "An enum",
  TSExportAssignment: "An assignment to the exports",
  TSImportEqualsDeclaration: "An import with an equals sign",
  TSModuleDeclaration: "A namespace",
  TSParameterProperty: "A parameter that is a property too"
}

function syntaxError(what: string, { loc }: Node) {
  const start: Position | undefined = loc?.start
  return Object.assign(new SyntaxError(`${what} is not supported`), start && { loc: start })
}
