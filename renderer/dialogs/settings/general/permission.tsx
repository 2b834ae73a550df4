import type { Accessor } from "solid-js"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePermission } from "#renderer/state/permission/permission.ts"
import { useServerSync } from "#renderer/sync/mirror/context.tsx"
import { SwitchRow } from "../page.tsx"

export function PermissionScopeSetting(props: { sessionID: string | undefined }) {
  const { t } = useLanguage()
  const scope = createPermissionScopeController(() => props.sessionID)
  return (
    <SwitchRow
      title={t("command.permissions.autoaccept.enable")}
      description={t(`settings.general.row.autoAccept.${scope.enabled() ? "description" : "unavailable"}`)}
      checked={scope.accepting()}
      disabled={!scope.enabled()}
      onChange={scope.set}
    />
  )
}

/** Auto-accept of the conversation that the settings were opened from. */
function createPermissionScopeController(sessionID: Accessor<string | undefined>) {
  const [sync, permission] = [useServerSync(), usePermission()]
  function session() {
    const id = sessionID()
    return id === undefined ? undefined : sync().session.peek(id)
  }
  return {
    enabled: () => session() !== undefined,
    accepting() {
      const shown = session()
      return shown !== undefined && permission.isAutoAccepting(shown.id, shown.directory)
    },
    set(on: boolean) {
      const shown = session()
      if (shown) permission[on ? "enableAutoAccept" : "disableAutoAccept"](shown.id, shown.directory)
    }
  }
}
