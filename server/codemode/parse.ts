import { stripTypeScriptTypes } from "node:module"
import { type Node, parse, type Program } from "acorn"
import { InterpreterRuntimeError } from "#server/codemode/diagnostic.ts"

/** The script is the body of an asynchronous function: it may return and await, and its types count for nothing. */
export function parseProgram(code: string): Program {
  const wrapped = withoutTypes(`async function __codemode__() {\n${code}\n}`)
  // Types leave blanks, so every position is still that of the script; its first line stands after the wrapper's.
  const body = wrapped.slice(wrapped.indexOf("{") + 2, wrapped.lastIndexOf("}"))
  return parse(body, {
    ecmaVersion: "latest",
    sourceType: "script",
    allowReturnOutsideFunction: true,
    allowAwaitOutsideFunction: true,
    locations: true
  })
}

function withoutTypes(code: string) {
  try {
    return stripTypeScriptTypes(code)
  } catch (error) {
    const { code: reason, message } = error as NodeJS.ErrnoException
    // A Node built without this. Scripts in plain JavaScript still run there.
    if (reason === "ERR_NO_TYPESCRIPT") return code
    // Its own recursion has no other words for it than a request to report a fault of Node.
    if (reason === "ERR_INTERNAL_ASSERTION") throw new RangeError("Too much recursion")
    throw new InterpreterRuntimeError(`Failed to parse TypeScript: ${message}`, placeOf(error as Error), "ParseError")
  }
}

/** Node puts it above the stack: the number of the line, the lines around it, and marks below what is wrong. */
function placeOf({ stack = "" }: Error) {
  const lineOfWrapped = /^:(\d+)\n/.exec(stack)?.[1]
  if (lineOfWrapped === undefined) return undefined
  const column = /^(\s*)\^+$/m.exec(stack)?.[1]!.length ?? 0
  return { loc: { start: { line: Number(lineOfWrapped) - 1, column } } } as Node
}
