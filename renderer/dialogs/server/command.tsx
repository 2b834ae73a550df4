import { useLazyDialog } from "#renderer/dialogs/lazy.ts"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import type { HttpConnection } from "#renderer/sync/server/connection.ts"

/** Must be mounted outside the active server's contexts, which the dialog may replace. */
export function ServerCommand() {
  const platform = usePlatform()
  const { t } = useLanguage()
  const open = useServerDialog()
  const command = () => ({
    id: "server.switch",
    title: t("command.server.switch"),
    category: t("command.category.settings"),
    onSelect: () => open()
  })
  // The desktop has one server of its own, and on Windows also those in Linux distributions.
  const hasChoice = !platform.managedSettings || platform.wslServers !== undefined
  useCommand().register("server", () => (hasChoice ? [command()] : []))
  return null
}

export function useServerDialog() {
  const show = useLazyDialog()
  return (edit?: HttpConnection) =>
    show(import("#renderer/dialogs/server/server-dialog.tsx"), ({ DialogSelectServer }) => (
      <DialogSelectServer edit={edit} />
    ))
}
