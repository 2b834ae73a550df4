// Converts paths between Windows and WSL, which mounts the drives of Windows under "/mnt".

import type { ServerConnection } from "#renderer/sync/server/connection.ts"

/** Returns the server's path for a file of this computer. */
export function pathOnServer(server: ServerConnection, path: string) {
  if (server.type !== "sidecar" || server.variant !== "wsl") return path
  const slashPath = path.replaceAll("\\", "/")
  const [, drive, pathOnDrive] = /^([a-z]):(\/.*)$/i.exec(slashPath) ?? []
  if (drive && pathOnDrive) return `/mnt/${drive.toLowerCase()}${pathOnDrive}`
  const [, distro, linuxPath] = /^\/\/wsl(?:\.localhost|\$)\/([^/]+)(\/.*)$/i.exec(slashPath) ?? []
  return linuxPath && distro?.toLowerCase() === server.distro.toLowerCase() ? linuxPath : path
}

/** Returns this computer's path for a file of the server. */
export function pathFromServer(server: ServerConnection, path: string) {
  if (server.type !== "sidecar" || server.variant !== "wsl" || !path.startsWith("/")) return path
  const [, drive, pathOnDrive] = /^\/mnt\/([a-z])(\/.*)?$/.exec(path) ?? []
  const windowsPath = drive ? `${drive.toUpperCase()}:${pathOnDrive ?? "/"}` : `//wsl.localhost/${server.distro}${path}`
  return windowsPath.replaceAll("/", "\\")
}
