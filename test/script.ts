// Runs a script of code mode in this thread, for tests of the language. Its tools answer at once.

import { copyIn, copyOut } from "#server/codemode/boundary.ts"
import { ToolRuntimeError } from "#server/codemode/diagnostic.ts"
import { Interpreter } from "#server/codemode/interpreter/interpreter.ts"
import type { EndedCall } from "#server/codemode/interpreter/server-connection.ts"
import type { Value } from "#server/codemode/interpreter/value.ts"
import { normalizeError } from "#server/codemode/normalize.ts"
import { parseProgram } from "#server/codemode/parse.ts"

export function runScript(code: string) {
  const logs: string[] = []
  try {
    return { value: copyOut(copyIn(interpret(code, logs), "Execution result"), true), logs }
  } catch (failure) {
    return { error: normalizeError(failure), logs }
  }
}

/**
 * Returns the value inside the interpreter. `tools.t.fail` fails with the text that it is given; every other tool
 * answers with its input.
 */
export function interpret(code: string, logs: string[] = []): Value {
  const ended: EndedCall[] = []
  let calls = 0
  const interpreter = new Interpreter({
    log: (line) => logs.push(line),
    toolKeys: (path) => (path.length === 0 ? ["t", "$codemode"] : ["echo", "fail"]),
    startCall: ([, name], [input]) => {
      const call = ++calls
      const error = new ToolRuntimeError("ToolFailure", String(input))
      const value = copyIn(input, "Result")
      ended.push({ call, outcome: name === "fail" ? { status: "rejected", error } : { status: "fulfilled", value } })
      return call
    },
    cancelCall: () => undefined,
    nextEndedCall: () => ended.shift()
  })
  return interpreter.run(parseProgram(code))
}
