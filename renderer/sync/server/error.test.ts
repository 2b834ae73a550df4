/*
 * Runs `formatServerError` over the shapes in which a failure can arrive: an Error whose cause
 * holds the server's body, the bare body, failed or timed-out requests, and null. Every row gives
 * the exact English text expected, so the table also fixes the order and line breaks of messages
 * with several parts.
 */
import { expect, test } from "vitest"
import { createTranslator } from "#renderer/kit/language/texts.ts"
import shared from "#renderer/platform/error/texts/en.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"
import english from "#renderer/sync/server/texts/en.ts"

/**
 * Merges both English dictionaries; on an equal key the shared one wins.
 */
const { t } = createTranslator(
  () => ({ ...english, ...shared }),
  () => "en"
)
const thrown = (name: string, data: object) => new Error(name, { cause: { body: { name, data }, status: 400 } })
/**
 * Three cases in one list: a message with spaces to trim, an issue without a path, which shows its
 * message alone, and a blank one that must vanish.
 */
const issues = [{ path: ["agent", 0], message: " 不是文本 " }, { path: [], message: "多余" }, { message: " " }]
const check = "Check your config (kestrune.json) provider/model names"

const report = `
--- JSONC Input ---
{ "note": "Failed at line 9, column 9" "share": "auto" }
--- Errors ---
CommaExpected at line 3, column 5
   Line 3:     "share": "auto"
--- End ---`

// In the row with suggestions, the spread makes eight of them: a blank and the letters a to g. The
// blank is dropped and the first five of the rest remain.
test.each<[unknown, string]>([
  [
    thrown("ConfigJsonError", { path: "/论文/kestrune.json", message: report }),
    "Config file at /论文/kestrune.json has a syntax error near line 3, column 5"
  ],
  [
    thrown("ConfigJsonError", { path: "auth.json", message: "It holds no JSON object." }),
    "Config file at auth.json is not valid JSON"
  ],
  [
    thrown("ConfigDirectoryTypoError", { path: "/论文/.kestrune", dir: "agnets", suggestion: "agents" }),
    'The folder "agnets" in /论文/.kestrune is not read. Rename it to "agents".'
  ],
  [thrown("ConfigInvalidError", { message: " " }), "Config file at config is invalid"],
  [
    thrown("ConfigInvalidError", { path: "/论文/a.json", message: "hidden", issues }),
    "Config file at /论文/a.json is invalid: agent.0: 不是文本\n多余"
  ],
  [
    thrown("ProviderModelNotFoundError", { providerID: " p", modelID: "m", suggestions: [" ", ..."abcdefg"] }),
    `Model not found: p/m\nDid you mean: a, b, c, d, e\n${check}`
  ],
  [{ name: "ProviderModelNotFoundError", data: { providerID: "p", modelID: "m" } }, `Model not found: p/m\n${check}`],
  [{ name: "UnknownError", data: { message: "磁盘已满" } }, "磁盘已满"],
  [
    thrown("UnknownError", { message: "Check server logs", ref: "err_1" }),
    "Unexpected server error. The log lists it as err_1."
  ],
  [
    thrown("DiskFullError", { message: "The disk that holds /a is full." }),
    "The disk is full. Make room there and try again."
  ],
  [
    thrown("SessionBusyError", { sessionID: "ses_1" }),
    "The assistant is still working. Try again when it has finished."
  ],
  [
    { name: "NotFoundError", data: { message: "Session not found: ses_1", sessionID: "ses_1" } },
    "This conversation can’t be found. It may have been deleted."
  ],
  [new TypeError("Failed to fetch"), "The server can’t be reached"],
  [new DOMException("signal timed out", "TimeoutError"), "The server can’t be reached"],
  [new Error(""), "Unknown error"],
  [null, "Unknown error"]
])("error %# has the expected message", (error, text) => {
  expect(formatServerError(error, t)).toBe(text)
})
