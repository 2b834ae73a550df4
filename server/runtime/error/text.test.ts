/*
 * Tables of thrown values run through errorMessage, which must return the exact text, and
 * errorData, where only the listed fields are compared. The helpers above the tables build values
 * whose text is hard to get at: a nested database cause, a cycle, and an object with hidden
 * fields.
 */
import { assert, it } from "@effect/vitest"
import { Cause } from "effect"
import { SqlError } from "effect/sql"
import { NamedError } from "#common/records/named-error.ts"
import { errorData, errorMessage } from "#server/runtime/error/text.ts"

const sqlError = (message: string, cause: Error) =>
  new SqlError.SqlError({ reason: new SqlError.UnknownError({ message, cause }) })

/**
 * JSON.stringify throws on the cycle, and String gives only "[object Object]", so the text for
 * unserializable values is the one left.
 */
const circular: Record<string, unknown> = {}
circular["self"] = circular
class Timeout {
  constructor() {
    // Properties defined this way aren't enumerable, so JSON.stringify gives "{}" and the message
    // falls back to the own property names: "Timeout { a, b }".
    Object.defineProperties(this, { a: { value: 1 }, b: { value: 2 } })
  }
}

it.each<[string, unknown]>([
  ["disk full", new Error("disk full")],
  ["TypeError", new TypeError("")],
  ["disk full", new NamedError.Unknown({ message: "disk full" })],
  ["disk full", { name: "UnknownError", data: { message: "disk full" } }],
  ["disk full", "disk full"],
  ["Failed to write: disk full", sqlError("Failed to write", new Error("disk full"))],
  ["a,2", ["a", 2]],
  ["null", null],
  ["undefined", undefined],
  ["unknown error", ""],
  ['{\n  "code": 5\n}', { code: 5 }],
  ["Error (no message)", {}],
  ["Timeout { a, b }", new Timeout()],
  ["Unexpected error (unserializable)", circular],
  ["EROFS: read-only", new Cause.UnknownError(new Error("EROFS: read-only"), "An error occurred in Effect.try")],
  ["Error (no message)", Object.create(null)]
])("returns the message %j", (expected, error) => assert.strictEqual(errorMessage(error), expected))

// Nested values become flat: an inner error turns into its message, a plain object into "[object
// Object]".
it.each<[unknown, object]>([
  ["boom", { type: "string", message: "boom", formatted: "boom" }],
  [new RangeError("太长", { cause: { a: 1 } }), { type: "RangeError", message: "太长", cause: '{\n  "a": 1\n}' }],
  [
    { code: 5, detail: { x: 1 }, inner: new Error("no") },
    { type: "Object", code: 5, detail: "[object Object]", inner: "no" }
  ],
  [Object.create(null), { type: "Object", message: "Error (no message)" }]
])("converts %o to a flat record", (error, expected) => assert.deepInclude(errorData(error), expected))
