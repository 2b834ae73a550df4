// Tells which path of this computer and which path of an agent server name the same file. Windows mounts the files of a
// Linux distribution under "\\wsl.localhost", and the distribution mounts the drives of Windows under "/mnt".

import { ServerConnection } from "#renderer/sync/server/connection.ts"

/**
 * Returns whether programs of this computer can open the server's files. A server that was added by its address counts
 * as another computer, even on loopback, where it may be the end of a tunnel.
 */
export const sharesFiles = (server: ServerConnection) => ServerConnection.builtin(server) || server.type === "sidecar"

/** Returns the server's path for a file of this computer, or undefined if the server can't read it. */
export function pathOnServer(server: ServerConnection, path: string) {
  if (ServerConnection.builtin(server)) return path
  if (server.type === "http") return undefined
  const slashPath = path.replaceAll("\\", "/")
  const [, drive, pathOnDrive] = /^([a-z]):(\/.*)$/i.exec(slashPath) ?? []
  if (drive && pathOnDrive) return `/mnt/${drive.toLowerCase()}${pathOnDrive}`
  const [, distro, linuxPath] = /^\/\/wsl(?:\.localhost|\$)\/([^/]+)(\/.*)$/i.exec(slashPath) ?? []
  return distro?.toLowerCase() === server.distro.toLowerCase() ? linuxPath : undefined
}

/** Returns this computer's path for a file of the server, or undefined if only the server can read it. */
export function pathFromServer(server: ServerConnection, path: string) {
  if (ServerConnection.builtin(server)) return path
  if (server.type === "http" || !path.startsWith("/")) return undefined
  const [, drive, pathOnDrive] = /^\/mnt\/([a-z])(\/.*)?$/.exec(path) ?? []
  const windowsPath = drive ? `${drive.toUpperCase()}:${pathOnDrive ?? "/"}` : `//wsl.localhost/${server.distro}${path}`
  return windowsPath.replaceAll("/", "\\")
}
