// Which project folders the app manages for the signed-in account, and which are the user's own.

import { type Accessor, createEffect, createMemo, on } from "solid-js"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { createState } from "#renderer/kit/state.ts"

/** Provided where there are accounts. Without it every folder is the user's. */
interface ManagedWorkspaces {
  /** Empty when signed out. */
  identity: string
  authorized: boolean
  inspect(directory: string): Promise<{ managed: boolean }>
  /** Answers the directory of the draft's own folder. */
  ensure(draftID: string): Promise<string>
}

export const { provider: ManagedWorkspacesProvider, useOptional: useManagedWorkspaces } = createSimpleContext({
  name: "ManagedWorkspaces",
  init: (props: ManagedWorkspaces): ManagedWorkspaces => props
})

/** A folder whose inspection is pending or has failed is neither managed nor the user's. */
export function createWorkspacePlacements(directories: Accessor<readonly string[]>) {
  const workspaces = useManagedWorkspaces()
  const [managed, update] = createState<Record<string, boolean>>({})
  const identity = createMemo(() => workspaces?.identity)

  async function inspect(directory: string) {
    const asked = identity()
    try {
      const answer = await workspaces?.inspect(directory)
      if (answer && asked === identity()) update((draft) => (draft[directory] = answer.managed))
    } catch (error) {
      console.warn(`Could not inspect ${directory}`, error)
    }
  }
  createEffect(on([directories, identity], ([list]) => new Set(list).forEach((directory) => void inspect(directory))))

  return {
    isManaged: (directory: string) => managed[directory] === true,
    isUserFolder: (directory: string) => !workspaces || managed[directory] === false
  }
}
