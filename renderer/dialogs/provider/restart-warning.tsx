import { createMemo, createResource, Show } from "solid-js"
import { Card, CardTitle } from "#renderer/kit/display/card.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/**
 * Warns that the server restarts its folders after a change of its providers, which stops their running turns and
 * closes their terminals.
 */
export function RestartWarning() {
  const sync = useServerSync()
  const sdk = useServerSDK()
  const { t } = useLanguage()
  const isWorking = createMemo(() => {
    const { session_status, session_working } = sync().session.data
    return Object.keys(session_status).some(session_working)
  })
  const [hasTerminals] = createResource(
    () => sync().activeDirectories(),
    async (directories) => {
      const { pty } = sdk().api
      const listed = await Promise.all(
        directories.map((directory) => pty.list({ location: { directory } }).catch(logFailure("list the terminals")))
      )
      return listed.some((terminals) => terminals?.data.some(({ status }) => status === "running"))
    }
  )
  return (
    <Show when={isWorking() || hasTerminals()}>
      <Card variant="warning" role="status">
        <CardTitle>
          <Icon name="warning" />
          {t(hasTerminals() ? "settings.server.restarts" : "settings.server.working")}
        </CardTitle>
      </Card>
    </Show>
  )
}
