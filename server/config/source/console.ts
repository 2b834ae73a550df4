// Loads the settings of the active organisation from its console server.

import { Effect } from "effect"
import type { ConsoleState } from "#common/records/console.ts"
import { Account } from "#server/config/account/account.ts"
import { loadText, type Source } from "#server/config/source/source.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { Path } from "#server/runtime/global.ts"

interface ConsoleSource {
  readonly state: ConsoleState
  readonly sources: readonly Source[]
}

const noConsole: ConsoleSource = { state: { consoleManagedProviders: [] }, sources: [] }

/** Opening a folder waits for this request. */
const timeoutMs = 5000

/** The settings are only defaults, and the user can't fix them, so errors are only logged. */
export const loadConsole = Effect.gen(function* () {
  const found = yield* Account.use((account) => account.remoteConfig(timeoutMs))
  if (found === undefined) return noConsole
  const { url, orgName, config } = found
  const source: Source = yield* loadText(JSON.stringify(config), {
    path: url,
    directory: Path.config,
    env: {},
    isRemote: true
  })
  const consoleManagedProviders = Object.keys(source.info.provider ?? {})
  return { state: { orgName, consoleManagedProviders }, sources: [source] }
}).pipe(
  Effect.catch((error) =>
    Effect.as(Effect.logWarning("skipped the console's configuration", { error: errorMessage(error) }), noConsole)
  )
)
