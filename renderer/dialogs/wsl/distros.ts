// Decides which distributions the dialog lists, and which one is selected.

import type { InstalledDistro, OnlineDistro, WslServersState } from "#common/bridge/wsl.ts"

/** Whether it is the virtual machine of a container program, which isn't meant to be worked in. */
const isHiddenDistro = (name: string) => /^(docker|rancher)-desktop|^podman-/i.test(name)

/** The agent server needs WSL 2. A distribution without a version number is not excluded. */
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

/** Returns the user's choice, or else the default distribution, or else the first usable one. */
export function addServerSelectedDistro(
  stored: string | null,
  visible: readonly InstalledDistro[],
  addable: readonly InstalledDistro[]
) {
  const usable = addable.filter((distro) => !isUnsupported(distro)).map(({ name }) => name)
  const preferred = [stored, visible.find(({ isDefault }) => isDefault)?.name]
  return preferred.find((name) => name && usable.includes(name)) ?? usable[0] ?? null
}

/** Leaves out installed distributions, and "Ubuntu", which is another name for the newest versioned one. */
export function addServerInstallableDistros(online: readonly OnlineDistro[], installed: readonly InstalledDistro[]) {
  const excluded = new Set(installed.map(({ name }) => name))
  if (online.some(({ name }) => /^Ubuntu-\d/.test(name))) excluded.add("Ubuntu")
  return online.filter(({ name }) => !excluded.has(name))
}

export function addServerFilteredInstallableDistros(distros: readonly OnlineDistro[], search: string) {
  const words = search.toLowerCase().split(/\s+/)
  return distros.filter(({ name, label }) => words.every((word) => `${name} ${label}`.toLowerCase().includes(word)))
}

/** Returns the user's choice if the search shows it, or else the first result. */
export const addServerCatalogTarget = (stored: string | null, filtered: readonly OnlineDistro[]) =>
  (filtered.find(({ name }) => name === stored) ?? filtered[0])?.name ?? null
