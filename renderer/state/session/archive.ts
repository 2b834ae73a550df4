import { useNavigate, useParams } from "@solidjs/router"
import type { Session } from "#common/session.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { isArchived } from "#renderer/sync/directory/trim.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { decodeSegment, legacySessionHref, sessionHref } from "../route/address.ts"
import { notifySessionTabsRemoved } from "../tabs/removed.ts"
import { useTabs } from "../tabs/tabs.ts"

export function useSessionArchive() {
  const params = useParams<{ dir?: string; id?: string; serverKey?: string }>()
  const [navigate, sdk, sync, tabs, { t }] = [useNavigate(), useSDK(), useSync(), useTabs(), useLanguage()]
  const routedServer = () => decodeSegment(params.serverKey)
  const neighbourOf = (sessionID: string) => neighbourSession(sync().data.session, sessionID)?.id

  /** Never rejects. */
  async function archive(sessionID: string) {
    const [{ session: sessions }, { directory, protocol }, server] = [sync(), sdk(), routedServer()]
    const session = sessions.get(sessionID)
    if (!session || (await protocol) !== "v1") return
    const neighbour = neighbourOf(sessionID)
    try {
      await sessions.archive(sessionID)
    } catch (error) {
      const title = t("common.requestFailed")
      return void showToast({ variant: "error", title, description: formatServerError(error, t, title) })
    }
    sessions.evict(sessionID)
    await navigateAfterRemoval(sessionID, session.parentID, neighbour)
    notifySessionTabsRemoved({ server, directory, sessionIDs: [sessionID] })
  }

  /** Leaves a session that has just been archived or deleted, if it is the one on show. */
  async function navigateAfterRemoval(sessionID: string, parentID?: string, nextID?: string) {
    if (params.id !== sessionID) return
    const [server, { directory }, next] = [routedServer(), sdk(), parentID ?? nextID]
    if (next) navigate(server ? sessionHref(server, next) : legacySessionHref(directory, next))
    else if (server) await tabs.newDraft({ server, directory })
    else navigate(`/${params.dir}/session`)
  }

  return { archive, navigateAfterRemoval, neighbourOf }
}

/** The next conversation, else the one before. A sub-agent's session takes no prompts, so it is none. */
function neighbourSession(sessions: readonly Session[], sessionID: string) {
  const roots = sessions.filter((session) => !session.parentID && !isArchived(session))
  const index = roots.findIndex(({ id }) => id === sessionID)
  return index < 0 ? undefined : (roots[index + 1] ?? roots[index - 1])
}
