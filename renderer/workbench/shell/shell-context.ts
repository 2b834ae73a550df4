/*
 * Shares one shell controller with the components below its provider.
 */
import { untrack } from "solid-js"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import type { WorkbenchBridge } from "#renderer/workbench/shell/bridge.ts"
import { createShellController, type Shell } from "#renderer/workbench/shell/shell-controller.ts"

/** Needs the language, but none of a server's contexts. */
export const { provider: ShellProvider, use: useShell } = createSimpleContext({
  name: "Shell",
  // The bridge is read once, so a later change of the prop doesn't build a second controller.
  init: (props: { bridge: WorkbenchBridge | undefined }): Shell => createShellController(untrack(() => props.bridge))
})
