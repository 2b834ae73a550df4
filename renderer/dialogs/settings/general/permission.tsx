/*
 * Shows the switch for accepting permissions automatically, for one session if there is an ID and
 * otherwise for a folder. The controller resolves the folder first, and both reading and changing
 * the setting go through it. A session whose folder isn't known therefore leaves the switch
 * disabled.
 */
import { SwitchRow } from "#renderer/dialogs/settings/settings-page.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePermission } from "#renderer/state/permission/permission.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"

interface PermissionScope {
  /** The conversation from which the settings were opened. */
  sessionID: string | undefined
  /** The folder that the switch applies to if there is no conversation. */
  directory?: string | undefined
}

export function PermissionScopeSetting(props: PermissionScope) {
  const { t } = useLanguage()
  const scope = createPermissionScopeController(props)
  const description = () => (scope.enabled() ? (props.sessionID ? "description" : "directory") : "unavailable")
  return (
    <SwitchRow
      title={t("command.permissions.autoaccept.enable")}
      description={t(`settings.general.row.autoAccept.${description()}`)}
      checked={scope.accepting()}
      disabled={!scope.enabled()}
      onChange={scope.set}
    />
  )
}

function createPermissionScopeController(scope: PermissionScope) {
  const sync = useServerSync()
  const permission = usePermission()
  // With a session, the folder comes from the mirrored sessions and never from scope.directory,
  // even if the session isn't found there.
  const directory = () => (scope.sessionID ? sync().session.peek(scope.sessionID)?.directory : scope.directory)

  function accepting() {
    const folder = directory()
    if (!folder) return false
    return scope.sessionID
      ? permission.isAutoAccepting(scope.sessionID, folder)
      : permission.isAutoAcceptingDirectory(folder)
  }

  function set(on: boolean) {
    const folder = directory()
    // The folder setting is changed by a toggle, so an unchanged value has to stop here: asking
    // for on while it is already on would switch it off.
    if (!folder || on === accepting()) return
    if (scope.sessionID) permission[on ? "enableAutoAccept" : "disableAutoAccept"](scope.sessionID, folder)
    else permission.toggleAutoAcceptDirectory(folder)
  }

  return { enabled: () => directory() !== undefined, accepting, set }
}
