/*
 * Compares formatErrorChain with exact English output: one table of caught values, and a separate
 * case for a circular chain. The real dictionary is loaded once for both, so a reworded English
 * text can fail these tests.
 */
import { expect, test } from "vitest"
import { createTranslator, loadDictionary } from "#renderer/kit/language/texts.ts"
import { formatErrorChain } from "#renderer/platform/error/chain.ts"

const english = await loadDictionary("en")
const { t } = createTranslator(
  () => english,
  () => "en"
)

/**
 * Replaces the stack even when none is given, as a real one would put paths of the machine into
 * the result.
 */
const error = (message: string, stack?: string, cause?: unknown) =>
  Object.assign(new Error(message, { cause }), { stack })
/**
 * Two of the three leading line breaks join the parts, and the third belongs to the heading of the
 * cause.
 */
const causedBy = `\n\n\n${"─".repeat(40)}\nCaused by:\n`
const twice = { id: 1n }
/**
 * The second issue is left out of the result because its path holds a number.
 */
const issues = [
  { message: "Expected a text", path: ["agent", "model"] },
  { message: "skipped", path: [0] }
]

test.each([
  ["nothing", undefined, "Unknown error"],
  ["a cause that only repeats", error("磁盘已满", undefined, "磁盘已满"), "Error: 磁盘已满"],
  ["a repeated error's trace", error("a", "at x", error("a", "Error: a\n  at y")), `Error: a\nat x${causedBy}at y`],
  [
    "a named cause",
    error("a", undefined, { name: "APIError", data: { statusCode: 401, isRetryable: false, responseBody: "" } }),
    `Error: a${causedBy}APIError\nAPI error\nStatus: 401\nRetryable: false`
  ],
  [
    "invalid settings",
    { name: "ConfigInvalidError", data: { path: "kestrune.json", issues } },
    "ConfigInvalidError\nConfig file at kestrune.json is invalid\n↳ Expected a text agent.model"
  ],
  ["a value that is no JSON", [twice, twice], '[\n  {\n    "id": "1"\n  },\n  "[Circular]"\n]']
])("formats %s", (_, caught, text) => expect(formatErrorChain(caught, t)).toBe(text))

test("stops at an error that is its own cause", () => {
  // Each round repeats the message and has no stack, so it adds no text.
  const loop = error("loop")
  loop.cause = loop
  expect(formatErrorChain(loop, t)).toBe("Error: loop")
})
