// Converts paths between Windows and WSL, which mounts the drives of Windows under "/mnt".

import type { ServerConnection } from "#renderer/sync/server/connection.ts"

/** Returns the server's path for a file of this computer. */
export function pathOnServer(server: ServerConnection, path: string) {
  if (server.type !== "sidecar" || server.variant !== "wsl") return path
  const slashed = path.replaceAll("\\", "/")
  const [, drive, onDrive] = /^([a-z]):(\/.*)$/i.exec(slashed) ?? []
  if (drive && onDrive) return `/mnt/${drive.toLowerCase()}${onDrive}`
  const [, distro, own] = /^\/\/wsl(?:\.localhost|\$)\/([^/]+)(\/.*)$/i.exec(slashed) ?? []
  return own && distro?.toLowerCase() === server.distro.toLowerCase() ? own : path
}

/** Returns this computer's path for a file of the server. */
export function pathFromServer(server: ServerConnection, path: string) {
  if (server.type !== "sidecar" || server.variant !== "wsl" || !path.startsWith("/")) return path
  const [, drive, onDrive] = /^\/mnt\/([a-z])(\/.*)?$/.exec(path) ?? []
  const named = drive ? `${drive.toUpperCase()}:${onDrive ?? "/"}` : `//wsl.localhost/${server.distro}${path}`
  return named.replaceAll("/", "\\")
}
