/*
 * Archives sessions and moves the user off a page whose session is gone. `useSessionArchive` binds
 * the open directory to the functions of `useSessionRemoval`, which take the directory's sync as
 * an argument. An archive runs in a fixed order: find the neighbour, ask the server, evict the
 * session locally, offer to undo, navigate, then tell the tabs. A failed request shows a toast and
 * stops before the local steps, so the session stays listed and open.
 */
import { useNavigate, useParams } from "@solidjs/router"
import type { Session } from "#common/records/session.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { decodeSegment, legacySessionHref, sessionHref } from "#renderer/state/route/address.ts"
import { notifySessionTabsRemoved } from "#renderer/state/tabs/removed.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import type { DirectorySync } from "#renderer/sync/directory/directory-sync.ts"
import { isArchived } from "#renderer/sync/directory/trim.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"
import { sessionTitle } from "#renderer/sync/session/title.ts"
import { useSync } from "#renderer/sync/sync.ts"

/** How long a notice offers to undo something. */
export const UNDO_MS = 10_000

/** Archives sessions of the open directory. */
export function useSessionArchive() {
  const sync = useSync()
  const removal = useSessionRemoval()
  return {
    archive: (sessionID: string) => removal.archive(sync(), sessionID),
    neighbourOf: (sessionID: string) => neighbourOf(sync(), sessionID),
    // The parent comes before `nextID`, so leaving a subagent's session leads back to the
    // conversation that started it.
    navigateAfterRemoval: (sessionID: string, parentID?: string, nextID?: string) =>
      removal.navigateAfterRemoval(sync(), sessionID, parentID ?? nextID)
  }
}

export function useSessionRemoval() {
  const params = useParams<{ dir?: string; id?: string; serverKey?: string }>()
  const navigate = useNavigate()
  const sdk = useServerSDK()
  const tabs = useTabs()
  const { t } = useLanguage()
  const routedServer = () => decodeSegment(params.serverKey)

  function showFailure(error: unknown) {
    const title = t("common.requestFailed")
    showToast({ variant: "error", title, description: formatServerError(error, t, title) })
  }

  /** Shows a toast with an undo button, because not every sidebar lists archived sessions. */
  function offerUndo({ session: sessions }: DirectorySync, { id, title }: Session) {
    const undo = () => void sessions.unarchive(id).catch(showFailure)
    showToast({
      title: t("toast.session.archived.title", { title: sessionTitle(title) ?? t("command.session.new") }),
      subjectID: id,
      duration: UNDO_MS,
      actions: [{ label: t("common.undo"), onClick: undo }]
    })
  }

  /** Never rejects. */
  async function archive(sync: DirectorySync, sessionID: string) {
    const { session: sessions, directory } = sync
    // Read before the first `await`, because the user can open another address while the request
    // runs. The notice at the end must name the server on which the session was archived.
    const server = routedServer()
    const session = sessions.get(sessionID)
    if (!session || (await sdk().protocol) !== "v1") return
    // Must come before the request: an archived session is no longer among the roots, so its
    // position and thus its neighbour could not be found.
    const neighbour = neighbourOf(sync, sessionID)
    try {
      await sessions.archive(sessionID)
    } catch (error) {
      return showFailure(error)
    }
    sessions.evict(sessionID)
    offerUndo(sync, session)
    await navigateAfterRemoval(sync, sessionID, session.parentID ?? neighbour)
    notifySessionTabsRemoved({ server, directory, sessionIDs: [sessionID] })
  }

  /** Navigates away from an archived or deleted session if it is open. */
  async function navigateAfterRemoval({ directory }: DirectorySync, sessionID: string, next: string | undefined) {
    // If the user has already opened another session in the meantime, the page stays where it is.
    if (params.id !== sessionID) return
    const server = routedServer()
    if (next) navigate(server ? sessionHref(server, next) : legacySessionHref(directory, next))
    else if (server) await tabs.openBlankDraft({ server, directory })
    else navigate(`/${params.dir}/session`)
  }

  return { archive, navigateAfterRemoval }
}

const neighbourOf = (sync: DirectorySync, sessionID: string) => neighbourSession(sync.data.session, sessionID)?.id

/** Returns the next or previous conversation. Skips subagents' sessions. */
function neighbourSession(sessions: readonly Session[], sessionID: string) {
  const roots = sessions.filter((session) => !session.parentID && !isArchived(session))
  const index = roots.findIndex(({ id }) => id === sessionID)
  // With roots a, b and c, b leads to c, and c, being last, leads back to b. A sole root has no
  // neighbour, and neither has a subagent's session, whose index is -1.
  return index < 0 ? undefined : (roots[index + 1] ?? roots[index - 1])
}
