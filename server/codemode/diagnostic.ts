// The errors of a run, with messages for the model.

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
  /** The position in the script. Lines and columns start at 1. */
  readonly location?: { readonly line: number; readonly column: number }
  /** Hints for the model's next attempt. */
  readonly suggestions?: readonly string[]
}

/** A tool call or a value is invalid. */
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

/** The script does something that the interpreter doesn't allow. */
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

  /** Sets the type of the error that the script's catch clause receives. */
  withType(name: string) {
    this.name = name
    return this
  }
}

/** A value that the script itself has thrown. */
export class ProgramThrow {
  readonly value: unknown

  constructor(value: unknown) {
    this.value = value
  }
}

/** Names that lead from an object to the host's objects. Scripts can neither read nor set them. */
const blockedMemberNames: ReadonlySet<string> = new Set(["__proto__", "constructor", "prototype"])

export const isBlockedMember = (name: string) => blockedMemberNames.has(name)
