import { type Accessor, createEffect, untrack } from "solid-js"
import { usePlatform } from "#renderer/platform/platform.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"

interface Command {
  id: string
  title: string
  keybind?: string | undefined
  hidden?: boolean | undefined
}

interface Remembered {
  version: string
  commands: Record<string, { title: string; keybind: string }>
}

/**
 * Returns the commands that earlier runs of this version have listed. Those of a conversation are registered only when
 * one is opened, and until then the shortcut settings would offer their keys as free.
 */
export function useRememberedCommands(registered: Accessor<readonly Command[]>) {
  const { version } = usePlatform()
  const [stored, update, ready] = persisted<Remembered>(Persist.global("command.catalog.v1"), { version, commands: {} })
  const commands = () => (stored.version === version ? stored.commands : {})

  function isNews({ id, title, keybind = "", hidden }: Command) {
    const known = commands()[id]
    return !hidden && (known?.title !== title || known.keybind !== keybind)
  }

  createEffect(() => {
    const listed = ready() ? registered() : []
    const news = untrack(() => listed.filter(isNews))
    if (news.length === 0) return
    update((draft) => {
      if (draft.version !== version) Object.assign(draft, { version, commands: {} })
      for (const { id, title, keybind = "" } of news) draft.commands[id] = { title, keybind }
    })
  })

  return (): Command[] => Object.entries(commands()).map(([id, command]) => ({ id, ...command }))
}
