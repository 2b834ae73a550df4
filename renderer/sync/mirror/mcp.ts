/*
 * Looks up the last known status of an MCP server in the directory's store, chooses the matching
 * request from it, and then reloads the servers and their resources so that the store shows the
 * result.
 */
import { unwrap } from "solid-js/store"
import type { McpStatus } from "#common/mcp.ts"
import type { Directory } from "#renderer/sync/directory/directory.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"

const toggles = {
  connected: "disconnect",
  pending: "disconnect",
  disabled: "connect",
  failed: "connect",
  needs_client_registration: "connect",
  needs_auth: "authenticate"
} as const satisfies Record<McpStatus["status"], string>

/** Connects or disconnects an MCP server, or signs in if necessary. Rejects if that fails. */
export async function toggleMcp(sdk: ServerSDK, { key: directory, state, loads }: Directory, name: string) {
  const known = unwrap(state[0]).mcp[name]
  // A name that the store doesn't list is ignored, without a request.
  if (!known) return
  const action = toggles[known.status]
  if (action === "authenticate") await sdk.client.mcp.auth.authenticate({ name, directory })
  else await sdk.api.mcp[action]({ server: name, location: { directory } })
  await Promise.all([loads.loadMcp(), loads.reloadMcpResources()])
}
