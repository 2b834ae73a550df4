import type { ShellItem } from "#common/shell.ts"

export interface ShellOption {
  id: string
  /** What is written to the configuration. The empty text leaves the choice to the server. */
  value: string
  /** The agent can't run its commands in it. */
  terminalOnly: boolean
}

/** A shell goes by its name, and by its path where two have the same. One that is configured is always offered. */
export function createShellOptions({ shells, current }: { shells: readonly ShellItem[]; current: string }) {
  const byName = Map.groupBy(shells, ({ name }) => name)
  const options: ShellOption[] = [
    { id: "auto", value: "", terminalOnly: false },
    ...shells.map(({ path, name, acceptable }) => ({
      id: path,
      value: path === current || byName.get(name)?.length !== 1 ? path : name,
      terminalOnly: !acceptable
    }))
  ]
  const isListed = options.some(({ value }) => value === current)
  return isListed ? options : [...options, { id: `configured:${current}`, value: current, terminalOnly: false }]
}
