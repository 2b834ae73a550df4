// Edits and saves a custom provider. Credentials typed for one origin are never sent to another.

import { batch, createMemo, createSignal, untrack } from "solid-js"
import { isAuthorizationHeader, parseBaseURL } from "#common/provider/provider-address.ts"
import { useRequestFailure } from "#renderer/dialogs/failure.ts"
import { deriveNameAndID, freeID } from "#renderer/dialogs/provider/custom/address.ts"
import { createCustomProviderModelDiscovery } from "#renderer/dialogs/provider/custom/discovery.ts"
import { type EditedProvider, keepsCredentials } from "#renderer/dialogs/provider/custom/edit.ts"
import { useSaveCustomProvider, useSaveEditedProvider } from "#renderer/dialogs/provider/custom/save.ts"
import {
  type Field,
  type Form,
  isBlank,
  type Row,
  type SaveInput,
  validateCustomProvider,
  validateCustomProviderHeaders
} from "#renderer/dialogs/provider/custom/validate.ts"
import { useFinishConnection } from "#renderer/dialogs/provider/finish-connection.ts"
import { needsKey, type Preset, presetAt } from "#renderer/dialogs/provider/presets.ts"
import { createState } from "#renderer/kit/state.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"

/**
 * Holds the form of a custom provider, new or edited, and takes it from typing to saving. Edits go
 * through setField and setCell, which also tell the model discovery when its results or
 * credentials no longer apply. Submitting validates the form, loads the models first if there are
 * none, validates again and saves. An edited provider can keep its stored key, which changes what
 * counts as missing or rejected.
 */
export type RowList = "models" | "headers"
export type CustomProviderController = ReturnType<typeof createCustomProvider>

export function createCustomProvider(initialPreset: Preset | undefined, edited?: EditedProvider) {
  const platform = usePlatform()
  const sync = useServerSync()
  const { t } = useLanguage()
  const report = useRequestFailure()
  const finishConnection = useFinishConnection(edited !== undefined)
  const saveProvider = edited ? useSaveEditedProvider(edited) : useSaveCustomProvider()
  const discovery = createCustomProviderModelDiscovery()
  const disabled = () => sync().data.config.disabled_providers ?? []
  // An edited provider may keep its own id, and the id of a disabled provider may be used again.
  // The platform's model picker id is taken even if the catalog doesn't list it.
  const isTaken = (id: string) =>
    id !== edited?.providerID &&
    (id === platform.modelPickerProvider || (sync().data.provider.all.has(id) && !disabled().includes(id)))
  const [form, update] = createState(edited ? filledForm(edited) : formFor(initialPreset, isTaken))
  const [saving, setSaving] = createSignal(false)
  // Follows the typed address, not the preset the form was opened with, so the rules for keys
  // change with the address.
  const preset = () => presetAt(form.baseURL)
  /** The name and id that apply if the user enters none. */
  const defaults = createMemo(() => deriveNameAndID(form.baseURL, isTaken))
  /** Without a model, submitting asks the service for its models first, so that a key and Enter are enough. */
  const mustDiscover = () => !discovery.store.models && form.models.every(isBlank)
  /** The stored key never reaches the page, so an empty field leaves it unchanged. */
  const keepsKey = () => edited !== undefined && !form.apiKey.trim() && keepsCredentials(edited, form.baseURL)
  /** Everything but names, which the server takes over without a restart of its folders. */
  const settingsWithoutNames = () =>
    JSON.stringify([
      form.baseURL,
      form.apiKey,
      form.models.map(({ key }) => key),
      form.headers.map(({ key, value }) => [key, value]),
      discovery.selected()
    ])
  // Read once, without tracking, as the state that later edits are compared with.
  const initialSettings = untrack(settingsWithoutNames)
  // Blocks submitting until the credentials change. A rejection doesn't count while the stored key
  // is in use.
  const isKeyRejected = createMemo(() => discovery.store.authRejected && !keepsKey())

  // Compares the address before and after the edit. A change of the path alone discards the
  // discovered models but keeps the key; a change of host, port or scheme clears the key and the
  // headers as well.
  function setField(field: Field, value: string) {
    const before = parseBaseURL(form.baseURL)
    const after = parseBaseURL(field === "baseURL" ? value : form.baseURL)
    // Batched, so that effects don't run between the steps and see the new address with the old
    // models or key.
    batch(() => {
      if (before?.href !== after?.href) discovery.reset()
      if (field === "apiKey" && value.trim() !== form.apiKey.trim()) discovery.credentialsChanged()
      // An address that becomes invalid while typing has no origin, and therefore clears the
      // credentials of the valid one too.
      update((draft) => {
        // A key typed before the address was valid is meant for the first valid one.
        if (before && before.origin !== after?.origin) {
          draft.apiKey = ""
          draft.headers = [blankRow()]
          draft.err.apiKey = undefined
        }
        draft[field] = value
        draft.err[field] = undefined
      })
    })
  }

  function setCell(list: RowList, position: number, cell: "key" | "value", text: string) {
    // Headers may carry credentials. Added spaces at the ends don't count as a change.
    if (list === "headers" && text.trim() !== form.headers[position]?.[cell].trim()) discovery.credentialsChanged()
    update((draft) => {
      const row = draft[list][position]
      if (!row) return
      // A model's name follows its id until the user changes the name.
      const nameFollowsID = list === "models" && cell === "key" && row.value === row.key
      // In a row with "abc" as both id and name, typing "abcd" as the id changes both. Once the
      // name is "My model", only the id changes. An empty row starts with both equal.
      for (const changed of nameFollowsID ? (["key", "value"] as const) : [cell]) {
        row[changed] = text
        row.err[changed] = undefined
      }
      // Headers have no error of their own at form level; they can stand in for a key, so editing
      // one clears the error about the missing key.
      draft.err[list === "models" ? "models" : "apiKey"] = undefined
    })
  }

  function removeRow(list: RowList, position: number) {
    const row = form[list][position]
    // The last row stays, so that there is always one to type into.
    if (!row || form[list].length === 1) return
    if (list === "headers" && !isBlank(row)) discovery.credentialsChanged()
    update((draft) => draft[list].splice(position, 1))
  }

  // Errors are matched to rows by position, so they must be in the order of the form's rows. A row
  // without an entry loses its old errors.
  const showRowErrors = (list: RowList, errors: Row["err"][]) =>
    update((draft) => draft[list].forEach((row, position) => (row.err = errors[position] ?? {})))

  /** Returns whether the models were loaded. */
  async function fetchModels() {
    const { errors, values } = validateCustomProviderHeaders(form.headers, t)
    showRowErrors("headers", errors)
    // Names the provider whose stored key is meant, because the page has only an empty field to
    // send.
    const keyOf = keepsKey() ? edited?.providerID : undefined
    if (values)
      return discovery.load({ baseURL: form.baseURL, apiKey: form.apiKey, headers: values, ...(keyOf && { keyOf }) })
    showToast({ title: t("provider.custom.discovery.invalidHeaders") })
    return false
  }

  // Does nothing while saving or loading models, or with a rejected key. The check for a missing
  // key comes before validation, so no request is made without one where the preset needs it.
  async function submit() {
    if (saving() || discovery.store.pending || isKeyRejected()) return
    // A filled authorization header is as good as a key.
    const hasCredentials =
      form.apiKey.trim() || form.headers.some(({ key, value }) => isAuthorizationHeader(key) && value.trim())
    if (needsKey(preset()) && !hasCredentials && !keepsKey())
      return update((draft) => (draft.err.apiKey = t("provider.connect.apiKey.required")))

    let input = validate()
    // The first validation fails if there is no model. If nothing else is wrong at form level, the
    // models are loaded and the second validation includes the ones selected by then. If loading
    // fails, nothing is saved.
    if (!input && mustDiscover() && hasNoErrors() && (await fetchModels())) input = validate()
    if (input) await save(input)
  }

  function validate() {
    // Empty fields are filled with the defaults only in this copy. The form itself keeps them
    // empty, so the defaults go on following the address.
    const { err, models, headers, result } = validateCustomProvider({
      form: { ...form, providerID: form.providerID || defaults().id, name: form.name.trim() || defaults().name },
      t,
      isTaken,
      fixedID: edited !== undefined,
      disabledProviders: disabled(),
      discoveredModels: discovery.selected()
    })
    // The missing model is no error yet when submit is about to load the models; left in, it would
    // make hasNoErrors prevent that.
    update((draft) => (draft.err = mustDiscover() ? { ...err, models: undefined } : err))
    showRowErrors("models", models)
    showRowErrors("headers", headers)
    return result
  }

  const hasNoErrors = () => Object.values(form.err).every((error) => !error)

  async function save(input: SaveInput) {
    setSaving(true)
    try {
      // A failure is reported and the form keeps its content, so the user can submit again.
      await finishConnection(input.name, saveProvider(input))
    } catch (error) {
      report(error)
    }
    setSaving(false)
  }

  return {
    form,
    discovery,
    preset,
    defaults,
    saving,
    mustDiscover,
    keepsKey,
    isKeyRejected,
    // A new provider always does. For an edited one the current settings are compared with the
    // first ones, so undoing a change by hand makes this false again.
    restartsFolders: () => !edited || settingsWithoutNames() !== initialSettings,
    setField,
    setCell,
    addRow: (list: RowList) => update((draft) => draft[list].push(blankRow())),
    removeRow,
    toggleModels(ids: readonly string[], on: boolean) {
      discovery.toggle(ids, on)
      update((draft) => (draft.err.models = undefined))
    },
    fetchModels,
    submit
  }
}

/**
 * If the preset's id is taken, a number is added: "abc" becomes "abc-2", then "abc-3". Without a
 * preset the id and name stay empty, and the defaults from the address apply.
 */
function formFor(preset: Preset | undefined, isTaken: (id: string) => boolean): Form {
  const providerID = preset ? freeID(preset.id, isTaken) : ""
  const name = preset?.name ?? ""
  const baseURL = preset?.baseURL ?? ""
  return { providerID, name, baseURL, apiKey: "", models: [blankRow()], headers: [blankRow()], err: {} }
}

function filledForm({ providerID, name, baseURL, env, models, headers }: EditedProvider): Form {
  function rows(pairs: Record<string, string>) {
    const filled = Object.entries(pairs).map(([key, value]) => ({ ...blankRow(), key, value }))
    // Never an empty list, as removeRow relies on a last row being there too.
    return filled.length > 0 ? filled : [blankRow()]
  }
  // A key from an environment variable is shown as a reference: MY_KEY gives "{env:MY_KEY}". The
  // field is then not empty, so keepsKey is false and the reference is submitted like a typed key.
  const apiKey = env ? `{env:${env}}` : ""
  return { providerID, name, baseURL, apiKey, models: rows(models), headers: rows(headers), err: {} }
}

/**
 * Counts for all forms together, so a row's id is not reused when rows are removed or another form
 * opens.
 */
let lastRow = 0
/**
 * Each call creates its own err object, since setCell changes it in place.
 */
const blankRow = (): Row => ({ row: `row-${++lastRow}`, key: "", value: "", err: {} })
