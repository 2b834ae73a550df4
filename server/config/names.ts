// Names of providers and models. Open folders take over new ones without a restart, which would stop answers and close
// terminals.

import { isDeepStrictEqual } from "node:util"
import { Record } from "effect"
import type { ConfigInfo } from "#common/records/config/config.ts"

interface Renaming {
  readonly before: ConfigInfo
  readonly after: ConfigInfo
}

/** Whether two versions of a file differ at most in names. */
export const isRenaming = ({ before, after }: Renaming) => isDeepStrictEqual(withoutNames(before), withoutNames(after))

const renamings: Renaming[] = []
export const recordRenaming = (renaming: Renaming) => void renamings.push(renaming)
export const renamingCount = () => renamings.length

/** Returns the settings of a folder with the names of today. `count` is that of the renamings when it was opened. */
export const withNamesSince = (count: number, config: ConfigInfo) =>
  renamings.slice(count).reduce(applyRenaming, config)

/** Leaves out names that the folder's own settings have replaced. */
const applyRenaming = (config: ConfigInfo, { before, after }: Renaming): ConfigInfo => ({
  ...config,
  provider: Record.map(config.provider ?? {}, (entry, id) => {
    const old = before.provider?.[id]
    const current = after.provider?.[id]
    return {
      ...withNewName(entry, old, current),
      ...(entry.models && {
        models: Record.map(entry.models, (model, name) =>
          withNewName(model, old?.models?.[name], current?.models?.[name])
        )
      })
    }
  })
})

interface Named {
  readonly name?: string | undefined
}

const withNewName = <A extends Named>(entry: A, before: Named | undefined, after: Named | undefined): A =>
  before && after?.name !== undefined && entry.name === before.name ? { ...entry, name: after.name } : entry

const withoutNames = (config: ConfigInfo) => ({
  ...config,
  provider: Record.map(config.provider ?? {}, ({ name: _, models = {}, ...entry }) => ({
    ...entry,
    models: Record.map(models, ({ name: _, ...model }) => model)
  }))
})
