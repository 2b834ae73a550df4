import { createEffect, onCleanup } from "solid-js"
import type { DesktopApi } from "#common/bridge/bridge.ts"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { useCommand } from "#renderer/platform/command/command.ts"

/**
 * Runs commands from the menu bar of macOS, from its shortcuts, which apply to keys that the page ignores, and from the
 * research browser.
 */
export function MenuCommands(props: { subscribe: DesktopApi["onMenuCommand"] }) {
  const command = useCommand()
  const dialog = useDialog()

  function run(id: string) {
    const layer =
      document.querySelector('[data-dialog-layer="controlled"]') ?? document.querySelector("[data-dialog-layer]")
    if (!layer || id === "logs.export") return command.trigger(id)
    // An open dialog blocks all other commands. "Close" closes the dialog, unless the user must answer it.
    if (id === "tab.close" && layer.getAttribute("data-dialog-layer") !== "controlled") dialog.close()
  }
  createEffect(() => onCleanup(props.subscribe(run)))
  return null
}
