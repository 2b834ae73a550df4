// Adding, editing, removing and choosing agent servers, for the server dialog and the settings alike.

import { createSignal, onCleanup } from "solid-js"
import { createState, snapshot } from "#renderer/kit/state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { type HttpConnection, ServerConnection, type ServerKey } from "#renderer/sync/server/connection.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"
import { useCheckServerHealth } from "#renderer/sync/server/health.ts"
import { useServer } from "#renderer/sync/server/list/list.ts"
import { detectServerProtocol } from "#renderer/sync/server/protocol.ts"
import { useDefaultServer } from "./default.ts"
import { entryOf, fieldsOf, isSameEntry, type ServerFields } from "./entry.ts"
import { useServerSwitch } from "./switch.ts"

export type ServerController = ReturnType<typeof useServerManagementController>

interface Options {
  /** A server was chosen or added. */
  onSelect?: () => void
  /** False only stores an added server. */
  navigateOnAdd?: boolean
}

type Mode = { name: "list" | "add" } | { name: "edit"; entry: HttpConnection }

export function useServerManagementController({ onSelect, navigateOnAdd = true }: Options = {}) {
  const [server, { servers }, tabs, { t }] = [useServer(), useGlobal(), useTabs(), useLanguage()]
  const [{ defaultKey, setDefault }, switchTo, isUsable] = [useDefaultServer(), useServerSwitch(), useServerCheck()]
  const [mode, setMode] = createSignal<Mode>({ name: "list" })
  const [form, update] = createState({ ...fieldsOf(), busy: false, failed: false })

  // A check may take half a minute, and must store nothing once its form has been left.
  let visit = 0
  onCleanup(() => visit++)

  function enter(next: Mode) {
    visit++
    const fields = fieldsOf(next.name === "edit" ? next.entry : undefined)
    update((draft) => Object.assign(draft, fields, { busy: false, failed: false }))
    setMode(next)
  }
  const resetForm = () => enter({ name: "list" })

  async function submitForm() {
    const [current, entry, own] = [mode(), entryOf(form), visit]
    if (form.busy || current.name === "list") return
    if (entry && current.name === "edit" && isSameEntry(entry, current.entry)) return resetForm()

    update((draft) => Object.assign(draft, { busy: true, failed: false }))
    const isAccepted = entry && (await isUsable(entry))
    if (own !== visit) return
    if (!isAccepted) return update((draft) => Object.assign(draft, { busy: false, failed: true }))

    const key = ServerConnection.key(entry)
    server.store(entry)
    resetForm()
    if (current.name === "edit") return followAddress(ServerConnection.key(current.entry), key)
    onSelect?.()
    if (navigateOnAdd) await switchTo(key)
  }

  async function followAddress(former: ServerKey, next: ServerKey) {
    if (former === next || !server.isRemovable(former)) return
    await tabs.moveServer(former, next)
    server.succeed(former, next)
    if (defaultKey() === former) await setDefault(next)
  }

  async function select(connection: ServerConnection) {
    const key = ServerConnection.key(connection)
    if (servers.health[key]?.healthy === false) return
    onSelect?.()
    await switchTo(key)
  }

  async function handleRemove(key: ServerKey) {
    await tabs.removeServer(key)
    server.remove(key)
    if (defaultKey() === key) await setDefault(null)
  }

  return {
    form,
    isFormMode: () => mode().name !== "list",
    isAddMode: () => mode().name === "add",
    formTitle: () => t(`dialog.server.${mode().name}.title`),
    change: (field: keyof ServerFields, text: string) =>
      update((draft) => Object.assign(draft, { [field]: text, failed: false })),
    startAdd: () => enter({ name: "add" }),
    startEdit: (entry: HttpConnection) => enter({ name: "edit", entry: snapshot(entry) }),
    submitForm,
    resetForm,
    select,
    handleRemove,
    defaultKey,
    setDefault
  }
}

/** The classic layout works with first-generation servers only. */
function useServerCheck() {
  const [check, { general }, { fetch }] = [useCheckServerHealth(), useSettings(), usePlatform()]
  return async ({ http }: HttpConnection) =>
    (await check(http)).healthy && (general.newLayoutDesigns() || (await detectServerProtocol(http, fetch)) === "v1")
}
