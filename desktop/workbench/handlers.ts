/*
 * Gives fixed answers to a few workbench requests without needing a runtime: no services, no
 * sign-in, and a rejection for the request that would describe the account.
 */
import type { Handlers } from "#desktop/shell/bridge/register.ts"

export function workbenchHandlers() {
  return {
    "quorvel.services": () => ({ local: false, gateway: false }),
    "quorvel.info": () => Promise.reject(new Error("Sign-in is not configured")),
    "quorvel.login": () => ({ ok: false, code: "unavailable" }),
    "quorvel.logout": () => ({ ok: false, code: "unavailable" }),
    "quorvel.connection.check": () => ({ ok: false, code: "login" }),
    "quorvel.hide": () => undefined
  } satisfies Partial<Handlers>
}
