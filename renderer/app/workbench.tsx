// The workbench around the application, and what fills its places.

import { lazy, type ParentProps } from "solid-js"
import { usePlatform } from "#renderer/platform/platform.ts"
import { SessionSlotsProvider } from "#renderer/session/slots.ts"
import { ShellAccount } from "#renderer/workbench/account/menu.tsx"
import { AccountProvider } from "#renderer/workbench/account/provider.tsx"
import type { WorkbenchBodies } from "#renderer/workbench/bodies.ts"
import { SessionFilesProvider } from "#renderer/workbench/files/activity/provider.tsx"
import { ShellProvider } from "#renderer/workbench/shell/context.ts"
import { QuorvelWorkspace } from "#renderer/workbench/workspace.tsx"

const ShellLogin = lazy(() => import("#renderer/workbench/welcome/login.tsx"))
const bodies: WorkbenchBodies = {
  files: lazy(() => import("#renderer/workbench/files/body.tsx"))
}

export const Workbench = (props: ParentProps) => (
  <ShellProvider bridge={usePlatform().quorvel}>
    <AccountProvider>
      <QuorvelWorkspace bodies={bodies} account={ShellAccount} entry={ShellLogin}>
        <SessionSlotsProvider workspaceProvider={SessionFilesProvider}>{props.children}</SessionSlotsProvider>
      </QuorvelWorkspace>
    </AccountProvider>
  </ShellProvider>
)
