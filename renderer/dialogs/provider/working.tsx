import { createMemo, Show } from "solid-js"
import { Card, CardTitle } from "#renderer/kit/display/card.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useServerSync } from "#renderer/sync/mirror/context.tsx"

/** The server starts its folders anew after a change of its providers, which stops the turns that run in them. */
export function WorkingWarning() {
  const [sync, { t }] = [useServerSync(), useLanguage()]
  const isWorking = createMemo(() => {
    const { session_status, session_working } = sync().session.data
    return Object.keys(session_status).some(session_working)
  })
  return (
    <Show when={isWorking()}>
      <Card variant="warning" role="status">
        <CardTitle>
          <Icon name="warning" />
          {t("settings.server.working")}
        </CardTitle>
      </Card>
    </Show>
  )
}
