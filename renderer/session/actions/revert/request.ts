// Moves a session's revert point on the server. The server refuses that while the session is running.

import { createComputed, createRoot, onCleanup } from "solid-js"
import type { SendingServer, SessionAddress } from "#renderer/prompt/send/post.ts"
import { promptsArrived, stopSession } from "#renderer/prompt/send/send.ts"
import { serverErrorBody } from "#renderer/sync/server/error.ts"

const IDLE_LIMIT_MS = 5000
const RETRY_DELAYS_MS = [200, 800]

/** Without `messageID`, ends the revert. */
export async function requestRevert(server: SendingServer, session: SessionAddress, messageID: string | undefined) {
  const { sessionID, directory } = session
  const { revert } = server.sdk.createApi(directory).session
  const request = () => (messageID ? revert.stage({ sessionID, messageID }) : revert.clear({ sessionID }))

  if (server.sync.session.data.session_working(sessionID)) await halt(server, session)
  await promptsArrived(sessionID)
  for (const delayMs of RETRY_DELAYS_MS) {
    try {
      return await request()
    } catch (error) {
      if (serverErrorBody(error)?.name !== "SessionBusyError") throw error
    }
    await halt(server, session)
    await new Promise((resume) => setTimeout(resume, delayMs))
  }
  return request()
}

/** Stops the session and waits until it is idle, because the server responds before the run has ended. */
async function halt({ sdk, sync }: SendingServer, session: SessionAddress) {
  await stopSession(sdk, session)

  const idle = Promise.withResolvers<void>()
  const stopWatching = createRoot((dispose) => {
    const timer = setTimeout(idle.resolve, IDLE_LIMIT_MS)
    onCleanup(() => clearTimeout(timer))
    createComputed(() => sync.session.data.session_working(session.sessionID) || idle.resolve())
    return dispose
  })
  await idle.promise.finally(stopWatching)
}
