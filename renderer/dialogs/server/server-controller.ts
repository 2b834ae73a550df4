// Adds, edits, removes and selects agent servers, for the server dialog and the settings.

import { createSignal, onCleanup } from "solid-js"
import { useRequestFailure } from "#renderer/dialogs/failure.ts"
import { useDefaultServer } from "#renderer/dialogs/server/default.ts"
import { entryOf, fieldsOf, isSameEntry, type ServerFields } from "#renderer/dialogs/server/entry.ts"
import { useServerSwitch } from "#renderer/dialogs/server/switch.ts"
import { createState, snapshot } from "#renderer/kit/state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { type HttpConnection, ServerConnection, type ServerKey } from "#renderer/sync/server/connection.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"
import { useCheckServerHealth } from "#renderer/sync/server/health.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { detectServerProtocol } from "#renderer/sync/server/protocol.ts"

export type ServerController = ReturnType<typeof useServerManagementController>

interface Options {
  /** Called when a server was selected or added. */
  onSelect?: () => void
  /** Whether to switch to an added server. True unless given. */
  navigateOnAdd?: boolean
}

type Problem = "dialog.server.add.error" | "dialog.server.edit.taken"
type Mode = { name: "list" | "add" } | { name: "edit"; entry: HttpConnection }

export function useServerManagementController({ onSelect, navigateOnAdd = true }: Options = {}) {
  const server = useServer()
  const { servers } = useGlobal()
  const tabs = useTabs()
  const { t } = useLanguage()
  const { defaultKey, setDefault } = useDefaultServer()
  const switchTo = useServerSwitch()
  const isUsable = useServerCheck()
  const { wslServers } = usePlatform()
  const report = useRequestFailure()
  const [mode, setMode] = createSignal<Mode>({ name: "list" })
  const [form, update] = createState({ ...fieldsOf(), busy: false, problem: undefined as Problem | undefined })
  const set = (change: Partial<typeof form>) => update((draft) => Object.assign(draft, { problem: undefined }, change))

  // A check may take half a minute, and must store nothing if the form was left meanwhile.
  let visit = 0
  onCleanup(() => visit++)

  function enter(next: Mode) {
    visit++
    set({ ...fieldsOf(next.name === "edit" ? next.entry : undefined), busy: false })
    setMode(next)
  }
  const resetForm = () => enter({ name: "list" })

  async function submitForm() {
    const current = mode()
    const entry = entryOf(form)
    const own = visit
    if (form.busy || current.name === "list") return
    if (!entry) return set({ problem: "dialog.server.add.error" })
    const key = ServerConnection.key(entry)
    const edited = current.name === "edit" ? current.entry : undefined
    if (edited && isSameEntry(entry, edited)) return resetForm()
    const former = edited && ServerConnection.key(edited)
    // Two entries would be merged, which would lose the password and the unsent texts of one of them.
    if (former && former !== key && server.find(key)) return set({ problem: "dialog.server.edit.taken" })

    set({ busy: true })
    const isAccepted = await isUsable(entry)
    if (own !== visit) return
    if (!isAccepted) return set({ busy: false, problem: "dialog.server.add.error" })

    resetForm()
    if (former && former !== key && server.isRemovable(former)) return move(former, entry)
    server.store(entry)
    if (edited) return
    onSelect?.()
    if (navigateOnAdd) await switchTo(key)
  }

  async function move(former: ServerKey, entry: HttpConnection) {
    const next = ServerConnection.key(entry)
    server.store(entry, former)
    await tabs.moveServer(former, next)
    server.replace(former, next)
    if (defaultKey() === former) await setDefault(next)
  }

  async function select(connection: ServerConnection) {
    const key = ServerConnection.key(connection)
    if (servers.health[key]?.healthy === false) return
    onSelect?.()
    await switchTo(key)
  }

  async function handleRemove(key: ServerKey) {
    const wasActive = server.key() === key
    try {
      if (isWslServer(key)) await wslServers?.removeServer(key)
      await tabs.removeServer(key)
    } catch (error) {
      return report(error)
    }
    server.remove(key)
    // The main process has already removed the server, but the page still has its address.
    if (isWslServer(key) && wasActive) await switchTo(server.key())
    if (defaultKey() === key) await setDefault(null)
  }

  return {
    form,
    isFormMode: () => mode().name !== "list",
    isAddMode: () => mode().name === "add",
    formTitle: () => t(`dialog.server.${mode().name}.title`),
    change: (field: keyof ServerFields, text: string) => set({ [field]: text }),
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

/** Whether the main process runs the server, and so must remove it first. */
export const isWslServer = (key: ServerKey) => key.startsWith("wsl:")

/** The classic layout works only with first-generation servers. */
function useServerCheck() {
  const check = useCheckServerHealth()
  const { general } = useSettings()
  const { fetch } = usePlatform()
  return async ({ http }: HttpConnection) =>
    (await check(http)).healthy && (general.newLayoutDesigns() || (await detectServerProtocol(http, fetch)) === "v1")
}
