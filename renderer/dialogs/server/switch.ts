import { useNavigate } from "@solidjs/router"
import { startTransition } from "solid-js"
import type { ServerKey } from "#renderer/sync/server/connection.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

/** Makes a server the active one and goes to its start page. */
export function useServerSwitch() {
  const server = useServer()
  const navigate = useNavigate()
  // Done in one transition, or the start page would open a draft on the previous server.
  return (key: ServerKey) =>
    startTransition(() => {
      server.setActive(key)
      navigate("/")
    })
}
