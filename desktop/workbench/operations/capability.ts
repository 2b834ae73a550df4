import type { CapabilityName } from "#common/cloud/capabilities.ts"
import { asAccount, clientErrorCode } from "../as-account.ts"
import type { DesktopRuntime } from "../runtime.ts"

/** A sign-in service that can't be reached is told as what it is, not as "login". */
export const capability = (runtime: DesktopRuntime, name: CapabilityName, parameters: unknown) =>
  asAccount(runtime, ({ userID }) => runtime.client.ecosystem(name, parameters, { userID }), {
    unconfirmed: clientErrorCode
  })
