// What can go wrong in a run, in the words that the model reads.

import type { Node } from "acorn"

type DiagnosticKind =
  | "ParseError"
  | "UnsupportedSyntax"
  | "UnknownTool"
  | "InvalidToolInput"
  | "InvalidToolOutput"
  | "InvalidDataValue"
  | "ToolCallLimitExceeded"
  | "TimeoutExceeded"
  | "ToolFailure"
  | "ExecutionFailure"

export interface Diagnostic {
  readonly kind: DiagnosticKind
  readonly message: string
  /** Where in the script; both count from 1. */
  readonly location?: { readonly line: number; readonly column: number }
  /** Hints for the next attempt. */
  readonly suggestions?: readonly string[]
}

/** A tool call or a value that breaks the rules. */
export class ToolRuntimeError extends Error {
  override readonly name = "ToolRuntimeError"
  readonly kind: DiagnosticKind
  readonly suggestions: readonly string[]

  constructor(kind: DiagnosticKind, message: string, suggestions: readonly string[] = []) {
    super(message)
    this.kind = kind
    this.suggestions = suggestions
  }
}

/** The tool itself has failed. */
export class ToolError extends Error {
  override readonly name = "ToolError"
}

/** The script does what the interpreter refuses. */
export class InterpreterRuntimeError extends Error {
  readonly node: Node | undefined
  readonly kind: DiagnosticKind
  readonly suggestions: readonly string[] | undefined

  constructor(
    message: string,
    node?: Node,
    kind: DiagnosticKind = "ExecutionFailure",
    suggestions?: readonly string[]
  ) {
    super(message)
    this.node = node
    this.kind = kind
    this.suggestions = suggestions
  }

  /** Sets the type of the error that a catch clause of the script sees. */
  as(name: string) {
    this.name = name
    return this
  }
}

/** What the script itself threw: any of its values. */
export class ProgramThrow {
  readonly value: unknown

  constructor(value: unknown) {
    this.value = value
  }
}

/** Names that lead from an object to its host. No script reaches or sets them. */
const blockedMemberNames: ReadonlySet<string> = new Set(["__proto__", "constructor", "prototype"])

export const isBlockedMember = (name: string) => blockedMemberNames.has(name)
