// The actions of a session's menu, one at a time, and the state of their dialogs.

import { type Accessor, createComputed, on, onCleanup } from "solid-js"
import type { Session } from "#common/records/session.ts"
import { createState } from "#renderer/kit/state.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import type { SidebarOrganization } from "#renderer/layout/sessions/organization.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { isArchived } from "#renderer/sync/directory/trim.ts"
import { type ListedSession, toListed } from "#renderer/sync/mirror/home.ts"
import { withSidebarRequestTimeout } from "#renderer/sync/read/session-lists.ts"
import { formatServerError, isTimeout, serverErrorStatus } from "#renderer/sync/server/error.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"
import { sessionTitle } from "#renderer/sync/session/title.ts"

type SidebarDialog = "rename" | "section" | "delete"

interface ActionsInput {
  organization: SidebarOrganization
  scope: Accessor<string>
  sdk: Accessor<ServerSDK>
  openWindow: (session: ListedSession) => Promise<void>
  remember: (session: Session) => void
  open: (session: ListedSession) => void
  /** Called while the session is still listed. Returns a function to call when it is gone, which closes its views. */
  prepareRemoval: (session: ListedSession) => (deleted: boolean) => Promise<void>
}

interface ActionState {
  dialog: SidebarDialog | undefined
  session: ListedSession | undefined
  text: string
  busy: boolean
  /** Shown in the open dialog. */
  error: string
}

/**
 * Passes on a request's result. It rejects if the account or the server changes meanwhile, and after a timeout, as the
 * dialog can't be closed while it waits.
 */
type Guard = <Answer>(request: Promise<Answer>) => Promise<Answer>

const INITIAL_STATE: ActionState = { dialog: undefined, session: undefined, text: "", busy: false, error: "" }

export function createSidebarActions(input: ActionsInput) {
  const { organization } = input
  const { t } = useLanguage()
  const [state, update] = createState(INITIAL_STATE)
  const set = (change: Partial<ActionState>) => update((draft) => Object.assign(draft, change))
  const isFree = () => !state.busy && organization.ready()
  const api = () => input.sdk().api.session

  let lifetime: AbortSignal
  createComputed(
    on(input.scope, () => {
      const controller = new AbortController()
      lifetime = controller.signal
      onCleanup(() => controller.abort())
      set(INITIAL_STATE)
    })
  )

  async function run(work: (guard: Guard) => Promise<void>) {
    const signal = lifetime
    if (signal.aborted || !isFree()) return
    set({ busy: true, error: "" })
    try {
      await work((request) => withSidebarRequestTimeout(() => request, signal))
      if (!signal.aborted) set({ busy: false, dialog: undefined })
    } catch (failure) {
      if (signal.aborted) return
      console.warn("The action on a session failed", failure)
      const description = isTimeout(failure) ? t("quorvel.sessionMenu.timeout") : formatServerError(failure, t)
      set({ busy: false, error: description })
      if (!state.dialog) showToast({ variant: "error", title: t("quorvel.sessionMenu.failed"), description })
    }
  }

  function openDialog(dialog: SidebarDialog, session: ListedSession) {
    const text = dialog === "rename" ? (sessionTitle(session.title) ?? "") : ""
    if (isFree()) set({ dialog, session: toListed(session), text, error: "" })
  }

  async function submit() {
    const dialog = state.dialog
    const session = state.session && toListed(state.session)
    const text = state.text.trim()
    if (!session || !isFree()) return
    if (dialog === "delete") return remove(session)
    if (dialog === "rename" && text) return rename(session, text)
    if (dialog === "section" && text) moveToNewSection(session, text)
  }

  function moveToNewSection({ id }: ListedSession, name: string) {
    const sectionID = organization.createSection(name)
    if (!sectionID) return set({ error: t("quorvel.sessionMenu.duplicateSection") })
    organization.moveToSection(id, sectionID)
    set({ dialog: undefined })
  }

  const rename = (session: ListedSession, title: string) =>
    run(async (guard) => {
      await guard(api().rename({ ...addressOf(session), title }))
      const renamed = await guard(api().get(addressOf(session)))
      input.remember(renamed)
      organization.updateArchived(renamed)
    })

  const remove = (session: ListedSession) =>
    run(async (guard) => {
      const finishRemoval = input.prepareRemoval(session)
      await guard(api().remove(addressOf(session)).catch(ignoreNotFound))
      organization.remove(session.id)
      await finishRemoval(true)
    })

  const fork = (session: ListedSession) =>
    run(async (guard) => {
      const copy = await guard(api().fork(addressOf(session)))
      input.remember(copy)
      organization.moveToSection(copy.id, organization.sectionOf(session.id))
      input.open(copy)
    })

  const archive = (session: ListedSession) =>
    run(async () => {
      const finishRemoval = input.prepareRemoval(session)
      organization.archive(session)
      await finishRemoval(false)
    })

  const restore = (session: ListedSession) =>
    run(async (guard) => {
      const found = await guard(api().get(addressOf(session)).catch(ignoreNotFound))
      if (!found) {
        organization.remove(session.id)
        await input.prepareRemoval(session)(true)
        throw new Error(t("quorvel.sessionMenu.gone"))
      }
      input.remember(isArchived(found) ? await guard(unarchive(session)) : found)
      organization.restore(session.id)
    })

  /** An update without a time restores the session from the server's archive. */
  const unarchive = async (session: ListedSession) =>
    (await input.sdk().client.session.update({ ...addressOf(session), time: {} })).data

  return {
    state,
    openDialog,
    setText: (text: string) => set({ text, error: "" }),
    close: () => void (state.busy || set({ dialog: undefined })),
    submit,
    openWindow: (session: ListedSession) => run(() => input.openWindow(session)),
    fork,
    archive,
    restore
  }
}

const addressOf = ({ id, directory }: ListedSession) => ({ sessionID: id, directory })

/** Ignores a 404: the session was already deleted elsewhere. */
function ignoreNotFound(failure: unknown) {
  if (serverErrorStatus(failure) !== 404) throw failure
  return undefined
}
