// The workbench around the application, and what fills its places.

import type { ParentProps } from "solid-js"
import { usePlatform } from "#renderer/platform/platform.ts"
import type { WorkbenchBodies } from "#renderer/workbench/bodies.ts"
import { ShellProvider } from "#renderer/workbench/shell/context.ts"
import { QuorvelWorkspace } from "#renderer/workbench/workspace.tsx"

const bodies: WorkbenchBodies = {}

export const Workbench = (props: ParentProps) => (
  <ShellProvider bridge={usePlatform().quorvel}>
    <QuorvelWorkspace bodies={bodies}>{props.children}</QuorvelWorkspace>
  </ShellProvider>
)
