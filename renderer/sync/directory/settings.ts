import { createComputed } from "solid-js"
import type { ProjectUpdate } from "#common/records/project.ts"
import { snapshot, type State } from "#renderer/kit/state.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import type { DirectoryData } from "#renderer/sync/directory/data.ts"

/** Stores a name, an icon and commands for a directory on this computer, and adds them to its data. */
export function createProjectSettings(scope: ServerScope, key: string, update: State<DirectoryData>[1]) {
  const target = Persist.shared(Persist.serverWorkspace(scope, key, "project"))
  const [stored, updateStored] = persisted<{ meta: ProjectUpdate; icon: string }>(target, { meta: {}, icon: "" })

  createComputed(() => {
    // Reads all members, so that each of them is tracked.
    const meta: ProjectUpdate = JSON.parse(JSON.stringify(stored.meta))
    const icon = stored.icon || undefined
    update((draft) => Object.assign(draft, { projectMeta: Object.keys(meta).length > 0 ? meta : undefined, icon }))
  })

  return {
    setMeta: (patch: ProjectUpdate) => updateStored((draft) => (draft.meta = patchMeta(snapshot(draft.meta), patch))),
    setIcon: (icon: string | undefined) => updateStored((draft) => (draft.icon = icon ?? ""))
  }
}

const patchMeta = (meta: ProjectUpdate, { icon, commands, ...patch }: ProjectUpdate): ProjectUpdate => ({
  ...meta,
  ...patch,
  ...(icon && { icon: { ...meta.icon, ...icon } }),
  ...(commands && { commands: { ...meta.commands, ...commands } })
})
