// Answers where the files of the shown conversation are, and how they are read if programs of this computer can't open
// them by the conversation's path.

import type { Accessor } from "solid-js"
import type { ServedFile } from "#common/bridge/quorvel.ts"
import { authorization } from "#common/client/client.ts"
import { buildUrl } from "#common/client/url.ts"
import { getFilename } from "#renderer/kit/path.ts"
import type { FolderElsewhere, FolderFiles } from "#renderer/platform/event/session.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { ServerConnection, serverName } from "#renderer/sync/server/connection.ts"
import { pathFromServer } from "#renderer/sync/server/path.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

type LocalFiles = FolderFiles & { saveFromServer: SaveFromServer }
type SaveFromServer = (file: ServedFile) => ReturnType<FolderFiles["save"]>

/** The value is undefined if the conversation's folder is one of this computer. */
export function useFolderElsewhere(): Accessor<FolderElsewhere | undefined> {
  const server = useServerSDK()
  const sdk = useSDK()
  const local = usePlatform().quorvel?.managedWorkspace
  return () => {
    const connection = server().server
    if (ServerConnection.builtin(connection)) return undefined
    const localPath = pathFromServer(connection, sdk().directory)
    if (localPath !== undefined)
      return { localPath, computer: undefined, files: local && filesInDistribution(connection, local) }
    return { localPath, computer: serverName(connection), files: local && filesOnServer(server, local.saveFromServer) }
  }
}

/** The files of a Linux distribution, which Windows can open by another path. */
function filesInDistribution(server: ServerConnection, local: LocalFiles): FolderFiles {
  const here = (directory: string) => pathFromServer(server, directory) ?? directory
  return {
    files: (directory) => local.files(here(directory)),
    inspect: (directory) => local.inspect(here(directory)),
    read: (directory, path) => local.read(here(directory), path),
    save: (directory, path) => local.save(here(directory), path),
    ...(local.reveal && { reveal: (directory, path) => local.reveal!(here(directory), path) })
  }
}

/** Calls always use the current connection, since its password can change while the conversation is open. */
const filesOnServer = (server: Accessor<ServerSDK>, save: SaveFromServer): FolderFiles => ({
  files: async (directory) => (await server().client.file.newest({ directory })).data,
  inspect: async () => ({ managed: false }),
  read: async (directory, path) => (await server().client.file.read({ directory, path })).data,
  save(directory, path) {
    const { http } = server().server
    const route = { url: "/api/fs/read/*", path: { "*": path }, query: { location: { directory } } }
    return save({
      name: getFilename(path),
      address: buildUrl({ baseUrl: http.url, ...route }),
      headers: authorization(http)
    })
  }
})
