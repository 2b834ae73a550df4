// Calls the local agent server for the account that has switched smart approval on.

import type { SidecarConnection } from "#common/bridge/bridge.ts"
import { createSdkForServer, type KestruneClient } from "#common/client/client.ts"
import type { CloudIdentity } from "#common/cloud/account.ts"
import { isRecord } from "#common/json.ts"
import { isLoopback } from "#common/network/loopback.ts"
import type { PermissionReply } from "#common/records/permission.ts"
import type { ApprovalScope } from "#desktop/approval/evidence/evidence.ts"
import { withTimeout } from "#desktop/cloud/deadline.ts"

export type AgentServer = ReturnType<typeof createAgentServer>

export interface AgentServerInput {
  connection: () => Promise<SidecarConnection>
  /** Rejects if the page that has sent the request now belongs to another account. */
  identity: () => Promise<CloudIdentity>
}

/** Thrown when a request was already answered, or its tool call has ended. */
export class RequestResolved extends Error {}

const TIMEOUT_MS = 10_000
const NOT_FOUND = 404

export function createAgentServer({ connection, identity }: AgentServerInput) {
  /** Returns the signed-in account and its agent server. */
  const authority = (signal: AbortSignal) => withTimeout(signal, TIMEOUT_MS, currentAuthority)

  async function currentAuthority() {
    const [server, { backend, userID }] = await Promise.all([connection(), identity()])
    const url = new URL(server.url)
    if (url.protocol !== "http:" || !isLoopback(url.hostname) || url.username || url.password)
      throw new Error("Approval requires the owned local sidecar")
    return { server, backend, userID, owner: JSON.stringify([backend, userID, server.url]) }
  }

  /** Calls the server, after checking that the account is still the same. */
  function call<Data>(
    { owner, directory }: ApprovalScope,
    signal: AbortSignal,
    operation: (client: KestruneClient<true>) => Promise<{ data: Data }>
  ) {
    return withTimeout(signal, TIMEOUT_MS, async (signal) => {
      const current = await currentAuthority()
      if (current.owner !== owner) throw new Error("Approval account changed")
      signal.throwIfAborted()
      const { server } = current
      const client = createSdkForServer({ server, directory, throwOnError: true, redirect: "error", signal })
      return (await operation(client)).data
    })
  }

  async function waiting(scope: ApprovalScope, signal: AbortSignal) {
    const requests = await call(scope, signal, (client) => client.permission.list())
    return requests.filter(({ sessionID }) => sessionID === scope.sessionID)
  }

  async function pending(scope: ApprovalScope, requestID: string, signal: AbortSignal) {
    const request = (await waiting(scope, signal)).find(({ id }) => id === requestID)
    if (!request) throw new RequestResolved("Permission resolved")
    return request
  }

  /** Answers a request, after checking that it is still pending. */
  async function reply(
    scope: ApprovalScope,
    requestID: string,
    answer: { reply: PermissionReply; message?: string },
    signal: AbortSignal
  ) {
    await pending(scope, requestID, signal)
    await call(scope, signal, (client) => client.permission.reply({ requestID, ...answer })).catch((error: unknown) => {
      throw statusOf(error) === NOT_FOUND ? new RequestResolved("Permission resolved") : error
    })
  }

  return { authority, call, waiting, pending, reply }
}

const statusOf = (error: unknown) =>
  error instanceof Error && isRecord(error.cause) ? error.cause["status"] : undefined
