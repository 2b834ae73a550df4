// Checks the connection to the services, and reads the prices of the gateway's models.

import type { DesktopFailure } from "#common/bridge/result.ts"
import { withinDeadline } from "#desktop/cloud/deadline.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { endpoint } from "#desktop/cloud/settings.ts"
import { confirmAccount, failure } from "#desktop/workbench/run-as-account.ts"
import type { DesktopRuntime } from "#desktop/workbench/runtime.ts"

const CHECK_TIMEOUT_MS = 10_000

export function checkConnection({ sync, client }: DesktopRuntime) {
  const { gateway } = client.config
  const probe = (signal: AbortSignal) =>
    Promise.all([
      client.request("GET", "/writing/me/usage/tokens", { signal }),
      gateway && client.request("GET", "/models", { signal, base: endpoint(gateway) })
    ])

  return checkDesktopConnection(sync.ensure, probe)
}

/** Confirms the sign-in and sends the probe, with a common time limit. Never rejects. */
export async function checkDesktopConnection(
  restore: () => Promise<unknown>,
  probe: (signal: AbortSignal) => Promise<unknown>
): Promise<{ ok: true } | DesktopFailure> {
  const controller = new AbortController()
  const timer = setTimeout(() => controller.abort(new QuorvelError("timeout", "连接超时")), CHECK_TIMEOUT_MS)
  try {
    if (!(await withinDeadline(restore(), controller.signal))) return failure("login")
    await withinDeadline(probe(controller.signal), controller.signal)
    return { ok: true }
  } catch (error) {
    // The client converts all network errors to `QuorvelError`.
    return failure(error instanceof QuorvelError ? error.code : "service", error)
  } finally {
    clearTimeout(timer)
  }
}

export async function modelPrices(runtime: DesktopRuntime) {
  const { gateway } = runtime.client.config
  if (!gateway) return []
  await confirmAccount(runtime)
  return runtime.client.modelPrices(gateway)
}
