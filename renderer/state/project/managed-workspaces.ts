// Tells the folders that the app has created for the signed-in account from the user's own project folders.

import { type Accessor, createEffect, createMemo, on } from "solid-js"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { createState } from "#renderer/kit/state.ts"

/** Provided only if there are accounts. Without it, every folder is the user's own. */
interface ManagedWorkspaces {
  /** Empty when signed out. */
  identity: string
  authorized: boolean
  inspect(directory: string): Promise<{ managed: boolean }>
  /** Creates the folder of a draft if needed, and returns its path. */
  ensure(draftID: string): Promise<string>
}

export const { provider: ManagedWorkspacesProvider, useOptional: useManagedWorkspaces } = createSimpleContext({
  name: "ManagedWorkspaces",
  init: (props: ManagedWorkspaces): ManagedWorkspaces => props
})

/** Both checks return false for a folder until its inspection has succeeded. */
export function createWorkspacePlacements(directories: Accessor<readonly string[]>) {
  const workspaces = useManagedWorkspaces()
  const [managedByPath, update] = createState<Record<string, boolean>>({})
  const identity = createMemo(() => workspaces?.identity)

  async function inspect(directory: string) {
    const askedIdentity = identity()
    try {
      const answer = await workspaces?.inspect(directory)
      if (answer && askedIdentity === identity()) update((draft) => (draft[directory] = answer.managed))
    } catch (error) {
      console.warn(`Could not inspect ${directory}`, error)
    }
  }
  createEffect(on([directories, identity], ([list]) => new Set(list).forEach((directory) => void inspect(directory))))

  return {
    isManaged: (directory: string) => managedByPath[directory] === true,
    isUserFolder: (directory: string) => !workspaces || managedByPath[directory] === false
  }
}
