/*
 * Tells the notifications of one server which session this window shows, lets them open another,
 * and says whether the window holds the server's attention. Route and active server are read at
 * each call, while the attention is requested once, on creation.
 */
import { useNavigate } from "@solidjs/router"
import { base64Encode } from "#renderer/platform/base64.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import { holdAttention } from "#renderer/state/notification/attention.ts"
import { sessionHref } from "#renderer/state/route/address.ts"
import { useActiveServer } from "#renderer/state/route/servers.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import type { ServerKey } from "#renderer/sync/server/connection.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

export type Audience = ReturnType<typeof createAudience>

/** What notifications need to know about this window: the open session, and whether the window may notify. */
export function createAudience(key: ServerKey, scope: ServerScope) {
  const [server, tabs, active, navigate] = [useServer(), useTabs(), useActiveServer(), useNavigate()]

  function shownSession() {
    const route = tabs.route()
    // A session of another server doesn't count as shown, even if it is open.
    return route.type === "session" && active() === key ? route.sessionId : undefined
  }

  function show(directory: string, sessionID: string | undefined) {
    server.setActive(key)
    // Without a session, the directory's page opens, or the start page for "global".
    navigate(sessionID ? sessionHref(key, sessionID) : directory === "global" ? "/" : `/${base64Encode(directory)}`)
  }

  return { shownSession, show, hasAttention: holdAttention(scope) }
}
