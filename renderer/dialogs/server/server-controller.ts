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
  /** Begins with the form of this server, and calls `onSelect` when it is left. */
  edit?: HttpConnection | undefined
}

type Problem = "dialog.server.add.error" | "dialog.server.add.refused" | "dialog.server.edit.taken"
type Mode = { name: "list" | "add" } | { name: "edit"; entry: HttpConnection }

export function useServerManagementController({ onSelect, navigateOnAdd = true, edit }: Options = {}) {
  const server = useServer()
  const { servers } = useGlobal()
  const tabs = useTabs()
  const { t } = useLanguage()
  const { defaultKey, setDefault } = useDefaultServer()
  const switchTo = useServerSwitch()
  const findProblem = useServerCheck()
  const { wslServers } = usePlatform()
  const report = useRequestFailure()
  const [mode, setMode] = createSignal<Mode>({ name: "list" })
  const [form, update] = createState({ ...fieldsOf(), busy: false, problem: undefined as Problem | undefined })
  const set = (change: Partial<typeof form>) => update((draft) => Object.assign(draft, { problem: undefined }, change))

  // A check may take half a minute, and must store nothing if the form was left meanwhile.
  let visitCount = 0
  onCleanup(() => visitCount++)

  function enterMode(next: Mode) {
    visitCount++
    set({ ...fieldsOf(next.name === "edit" ? next.entry : undefined), busy: false })
    setMode(next)
  }
  const resetForm = () => (edit ? onSelect?.() : enterMode({ name: "list" }))
  if (edit) enterMode({ name: "edit", entry: snapshot(edit) })

  async function submitForm() {
    const current = mode()
    const entry = entryOf(form)
    const thisVisit = visitCount
    if (form.busy || current.name === "list") return
    if (!entry) return set({ problem: "dialog.server.add.error" })
    const key = ServerConnection.key(entry)
    const edited = current.name === "edit" ? current.entry : undefined
    if (edited && isSameEntry(entry, edited)) return resetForm()
    const formerKey = edited && ServerConnection.key(edited)
    // Two entries would be merged, which would lose the password and the unsent texts of one of them.
    if (formerKey && formerKey !== key && server.find(key)) return set({ problem: "dialog.server.edit.taken" })

    set({ busy: true })
    const problem = await findProblem(entry)
    if (thisVisit !== visitCount) return
    if (problem) return set({ busy: false, problem })

    resetForm()
    if (formerKey && formerKey !== key && server.isRemovable(formerKey)) return moveServer(formerKey, entry)
    server.store(entry)
    if (edited) return
    onSelect?.()
    if (navigateOnAdd) await switchTo(key)
  }

  async function moveServer(formerKey: ServerKey, entry: HttpConnection) {
    const newKey = ServerConnection.key(entry)
    server.store(entry, formerKey)
    await tabs.moveServer(formerKey, newKey)
    server.replace(formerKey, newKey)
    if (defaultKey() === formerKey) await setDefault(newKey)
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
    startAdd: () => enterMode({ name: "add" }),
    startEdit: (entry: HttpConnection) => enterMode({ name: "edit", entry: snapshot(entry) }),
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
  return async ({ http }: HttpConnection): Promise<Problem | undefined> => {
    const { healthy, isRefused } = await check(http)
    if (isRefused) return "dialog.server.add.refused"
    const isUsable = healthy && (general.newLayoutDesigns() || (await detectServerProtocol(http, fetch)) === "v1")
    return isUsable ? undefined : "dialog.server.add.error"
  }
}
