import { createEffect, onCleanup } from "solid-js"
import type { DesktopApi } from "#common/bridge.ts"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { useCommand } from "#renderer/platform/command/command.ts"

/** Runs what is chosen in the menu bar of macOS, or by its keys: those it takes whenever the page has no use for them. */
export function MenuCommands(props: { subscribe: DesktopApi["onMenuCommand"] }) {
  const [command, dialog] = [useCommand(), useDialog()]

  function run(id: string) {
    const layer =
      document.querySelector('[data-dialog-layer="controlled"]') ?? document.querySelector("[data-dialog-layer]")
    if (!layer || id === "logs.export") return command.trigger(id)
    // What lies behind a dialog is out of reach. "Close" means the dialog then, unless it wants an answer.
    if (id === "tab.close" && layer.getAttribute("data-dialog-layer") !== "controlled") dialog.close()
  }
  createEffect(() => onCleanup(props.subscribe(run)))
  return null
}
