/*
 * Parses a script with acorn once its types are removed, and reports syntax errors with their
 * place.
 */
import { type Options, parse, type Position, type Program } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"
import { withoutTypes } from "#server/runtime/typescript/types.ts"

/** Scripts may use `return` and `await`, like the body of an async function. */
const options: Options = {
  ecmaVersion: "latest",
  sourceType: "script",
  allowReturnOutsideFunction: true,
  allowAwaitOutsideFunction: true,
  locations: true
}

/** Removes the types and parses the script. */
export function parseProgram(code: string): Program {
  try {
    return parse(withoutTypes(code, options), options)
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error
    const { message, loc: start } = error as SyntaxError & { readonly loc?: Position }
    // normalizeError recognizes this wording and reports the nesting depth.
    if (message.startsWith("Not enough stack space")) throw new RangeError("Too much recursion")
    // Stands in for a node, of which normalizeError reads only the start.
    const place = start && { type: "", start: 0, end: 0, loc: { start, end: start } }
    const reason = message.replace(/ \(\d+:\d+\)$/, "")
    throw new InterpreterRuntimeError(`Failed to parse TypeScript: ${reason}`, place, "ParseError")
  }
}
