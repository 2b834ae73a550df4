// Which distributions the dialog lists, and which of them is chosen.

import type { InstalledDistro, OnlineDistro, WslServersState } from "#common/bridge/wsl.ts"

/** The virtual machines of container programs, which are no place to work in. */
const isHiddenDistro = (name: string) => /^(docker|rancher)-desktop|^podman-/i.test(name)

/** The agent server needs the second version. A listing without a number tells nothing against a distribution. */
export const isUnsupported = ({ version }: InstalledDistro) => version === 1

export function listDistros({ installed, online, servers }: WslServersState) {
  const visibleInstalledDistros = installed.filter(({ name }) => !isHiddenDistro(name))
  const visibleOnlineDistros = online.filter(({ name }) => !isHiddenDistro(name))
  const added = new Set(servers.map(({ config }) => config.distro))
  return {
    visibleInstalledDistros,
    visibleOnlineDistros,
    addableInstalledDistros: visibleInstalledDistros.filter(({ name }) => !added.has(name))
  }
}

/** The user's choice, else the default distribution, else the first that will do. */
export function addServerSelectedDistro(
  stored: string | null,
  visible: readonly InstalledDistro[],
  addable: readonly InstalledDistro[]
) {
  const usable = addable.filter((distro) => !isUnsupported(distro)).map(({ name }) => name)
  const preferred = [stored, visible.find(({ isDefault }) => isDefault)?.name]
  return preferred.find((name) => name && usable.includes(name)) ?? usable[0] ?? null
}

/** "Ubuntu" is another name for the newest of the versioned ones. */
export function addServerInstallableDistros(online: readonly OnlineDistro[], installed: readonly InstalledDistro[]) {
  const known = new Set(installed.map(({ name }) => name))
  if (online.some(({ name }) => /^Ubuntu-\d/.test(name))) known.add("Ubuntu")
  return online.filter(({ name }) => !known.has(name))
}

export function addServerFilteredInstallableDistros(distros: readonly OnlineDistro[], search: string) {
  const words = search.toLowerCase().split(/\s+/)
  return distros.filter(({ name, label }) => words.every((word) => `${name} ${label}`.toLowerCase().includes(word)))
}

/** What is installed is always among the rows that show. */
export const addServerCatalogTarget = (stored: string | null, filtered: readonly OnlineDistro[]) =>
  (filtered.find(({ name }) => name === stored) ?? filtered[0])?.name ?? null
