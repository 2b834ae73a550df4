// Turns the form's content into its errors, or into the provider's entry in the configuration.

import { parseBaseURL, parseKeyField } from "#common/provider/provider-address.ts"
import type { DiscoveredModel } from "#common/records/model-discovery.ts"
import { presetAt } from "#renderer/dialogs/provider/presets.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"

/**
 * Validates the whole form in one pass and returns its errors together with a result that exists
 * only if there are none. Model and header rows share one row check, which differs in how keys are
 * compared and which characters are allowed. Models typed by hand are then merged over the
 * discovered ones to build the entry. The result's type is inferred from the validation and is
 * what saving takes, so changing the returned object changes that contract.
 */
export const OPENAI_COMPATIBLE = "@ai-sdk/openai-compatible"
const PROVIDER_ID = /^[a-z0-9_-]{1,64}$/

/**
 * The value pattern allows tabs, printable ASCII and Latin-1, plus whole file references. A
 * Chinese path inside such a reference passes, while the same characters outside it fail.
 */
const HEADER_PATTERNS = {
  key: /^[\w!#$%&'*+.^`|~-]+$/,
  /** The server replaces `{file:…}` by the file's text. Such a path may be Chinese. */
  value: /^(\{file:[^}]+\}|[\t -~\u0080-\u00ff])*$/
}

type Errors<Name extends string> = { [Key in Name]?: string | undefined }
type Translate = Translator["t"]

/** A model's id and name, or a header's name and value. */
export interface Row {
  row: string
  key: string
  value: string
  err: Errors<"key" | "value">
}

export type Field = "providerID" | "name" | "baseURL" | "apiKey"

export interface Form extends Record<Field, string> {
  models: Row[]
  headers: Row[]
  err: Errors<Field | "models">
}

export type SaveInput = NonNullable<ReturnType<typeof validateCustomProvider>["result"]>

export function validateCustomProvider(input: {
  form: Readonly<Form>
  t: Translate
  disabledProviders: readonly string[]
  isTaken: (id: string) => boolean
  /** The id of an existing entry can't be changed, so its format isn't checked. */
  fixedID?: boolean
  /** The selected models. Undefined before a discovery. */
  discoveredModels: readonly DiscoveredModel[] | undefined
}) {
  const { form, t, discoveredModels } = input
  const providerID = form.providerID.trim()
  const name = form.name.trim()
  const baseURL = form.baseURL.trim()
  // The field holds either a key or a reference to an environment variable. For the latter key is
  // undefined, so the variable's name goes into the entry and no key is stored.
  const { key, env } = parseKeyField(form.apiKey)
  const modelRows = validateRows(form.models, t, (id) => id)
  const headers = validateCustomProviderHeaders(form.headers, t)
  // Later pairs win but keep the first one's position: discovered a, b and a typed a with the name
  // 甲 give a (甲), b.
  const models = new Map([
    ...(discoveredModels ?? []).map(({ id, name }) => [id, name] as const),
    ...(modelRows.pairs ?? [])
  ])

  const err: Form["err"] = {}
  if (!providerID) err.providerID = t("provider.custom.error.providerID.required")
  else if (!input.fixedID && !PROVIDER_ID.test(providerID))
    err.providerID = t("provider.custom.error.providerID.format")
  else if (input.isTaken(providerID)) err.providerID = t("provider.custom.error.providerID.exists")
  if (!name) err.name = t("provider.custom.error.name.required")
  if (!baseURL) err.baseURL = t("provider.custom.error.baseURL.required")
  else if (!parseBaseURL(baseURL)) err.baseURL = t("provider.custom.discovery.invalidURL")
  // Allows only the characters from space to tilde, so a full-width hyphen pasted with the key is
  // caught. An undefined key passes.
  if (/[^ -~]/.test(key ?? "")) err.apiKey = t("provider.connect.apiKey.characters")
  // Skipped if a row is invalid, as that row already shows its own error.
  if (modelRows.pairs && models.size === 0) err.models = t("provider.custom.error.models.required")

  const errors = { err, models: modelRows.errors, headers: headers.errors }
  // Undefined pairs mean that a row is wrong, whereas an empty list is valid.
  if (Object.keys(err).length > 0 || !modelRows.pairs || !headers.values) return { ...errors, result: undefined }
  const config = {
    npm: presetAt(baseURL)?.npm ?? OPENAI_COMPATIBLE,
    name,
    ...(env && { env: [env] }),
    options: { baseURL, ...(Object.keys(headers.values).length > 0 && { headers: headers.values }) },
    models: Object.fromEntries([...models].map(([id, name]) => [id, { name }])),
    // Without a whitelist, the models that a catalog has under the same id would be offered too.
    ...((discoveredModels || input.disabledProviders.includes(providerID)) && { whitelist: [...models.keys()] })
  }
  return { ...errors, result: { providerID, name, key, config } }
}

/**
 * Header names are compared in lower case but returned as typed.
 */
export function validateCustomProviderHeaders(rows: readonly Row[], t: Translate) {
  const { errors, pairs } = validateRows(rows, t, (name) => name.toLowerCase(), HEADER_PATTERNS)
  return { errors, values: pairs && Object.fromEntries(pairs) }
}

export const isBlank = (row: Row) => !row.key.trim() && !row.value.trim()

function validateRows(
  rows: readonly Row[],
  t: Translate,
  normalizeKey: (key: string) => string,
  patterns: Partial<typeof HEADER_PATTERNS> = {}
) {
  // Holds the normalized keys of the rows above, so the second of two equal keys gets the error,
  // not the first.
  const seen = new Set<string>()
  const errors = rows.map((row) => {
    const key = normalizeKey(row.key.trim())
    const err: Row["err"] = {}
    // Blank rows are no error, but still get an entry, so that the errors line up with the rows by
    // index.
    if (isBlank(row)) return err
    if (!key) err.key = t("provider.custom.error.required")
    else if (seen.has(key)) err.key = t("provider.custom.error.duplicate")
    else if (patterns.key?.test(key) === false) err.key = t("provider.custom.error.characters")
    if (!row.value.trim()) err.value = t("provider.custom.error.required")
    else if (patterns.value?.test(row.value.trim()) === false) err.value = t("provider.custom.error.characters")
    // An empty key is added too, but does no harm: the check for a missing key comes first.
    seen.add(key)
    return err
  })
  const pairs = rows.filter((row) => !isBlank(row)).map(({ key, value }) => [key.trim(), value.trim()] as const)
  // One faulty row withholds all pairs, so no caller can save a part of the list.
  return { errors, pairs: errors.some((err) => err.key || err.value) ? undefined : pairs }
}
