/*
 * Checks the form validation and the derivation of a name and an id from an address. The
 * validation cases start from one valid form and change a single field, so an error can be traced
 * to that change. The last test covers a successful result, including the order of its models.
 */
import { expect, test } from "vitest"
import { deriveNameAndID } from "#renderer/dialogs/provider/custom/address.ts"
import { type Form, validateCustomProvider } from "#renderer/dialogs/provider/custom/validate.ts"

const rows = (...pairs: [string, string][]) => pairs.map(([key, value]) => ({ row: key, key, value, err: {} }))
/**
 * The blank header row is deliberate: it must be skipped, not reported.
 */
const valid: Form = {
  providerID: "campus",
  name: " 校内 ",
  baseURL: "http://127.0.0.1/v1",
  apiKey: "",
  models: rows(["a", "甲"]),
  headers: rows(["", " "]),
  err: {}
}
const validate = (change: Partial<Form>, discoveredModels?: { id: string; name: string }[]) =>
  validateCustomProvider({
    form: { ...valid, ...change },
    // Returns the text's key, so the expectations don't depend on a language.
    t: (key, ..._) => key,
    disabledProviders: [],
    isTaken: (id) => id === "taken",
    discoveredModels
  })

test.for<[Partial<Form>, string]>([
  [{ providerID: "校内" }, "providerID.format"],
  [{ providerID: "a".repeat(65) }, "providerID.format"],
  [{ providerID: "taken" }, "providerID.exists"],
  [{ baseURL: "api.example.org/v1" }, "invalidURL"],
  [{ apiKey: "sk－1" }, "characters"],
  [{ models: rows(["", ""]) }, "models.required"],
  [{ models: rows(["a", "甲"], [" a ", "乙"]) }, "duplicate"],
  [{ headers: rows(["X-A", "1"], ["x-a", "2"]) }, "duplicate"],
  [{ headers: rows(["x-a", ""]) }, "error.required"],
  [{ headers: rows(["授权", "1"]) }, "error.characters"],
  [{ headers: rows(["x-title", "论文助手"]) }, "error.characters"]
])("%j is rejected with %s", ([change, error]) => {
  const { result, ...errors } = validate(change)
  expect(result).toBeUndefined()
  // Searches all errors at once, so it doesn't check which field or row holds the message.
  expect(JSON.stringify(errors)).toContain(error)
})

test.for([
  ["https://api.deepseek.com/v1", "api.deepseek.com", "deepseek-com-2"],
  ["https://LLM.大学.cn:8443/v1", "LLM.大学.cn:8443", "llm-xn-pss25c-cn-8443"],
  ["http://[::1]:8000", "[::1]:8000", "1-8000"],
  ["校内模型", "custom", "custom"]
] as const)("%s gets the name %s and the id %s", ([address, name, id]) => {
  // Only deepseek-com counts as taken, hence the suffix 2 in the first case.
  expect(deriveNameAndID(address, (id) => id === "deepseek-com")).toEqual({ name, id })
})

test("an environment variable isn't stored as a key, and a typed model renames a discovered one in its place", () => {
  const { result } = validate({ apiKey: "{env:CAMPUS_KEY}" }, [
    { id: "a", name: "a" },
    { id: "b", name: "b" }
  ])
  expect(result).toMatchObject({
    key: undefined,
    config: { name: "校内", env: ["CAMPUS_KEY"], models: { a: { name: "甲" } }, whitelist: ["a", "b"] }
  })
  // No discovery and no disabled providers, so no whitelist.
  expect(validate({}).result?.config).not.toHaveProperty("whitelist")
})
