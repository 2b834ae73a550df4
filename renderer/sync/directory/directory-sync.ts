// The data of a directory together with the sessions of its server, for the pages of a conversation.

import { batch, mergeProps } from "solid-js"
import { unwrap } from "solid-js/store"
import type { ModelRef, Part } from "#common/records/message.ts"
import type { Project } from "#common/records/project.ts"
import type { Session } from "#common/records/session.ts"
import type { DirectoryData } from "#renderer/sync/directory/data.ts"
import type { Directory } from "#renderer/sync/directory/directory.ts"
import { findById } from "#renderer/sync/read/sorted.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"
import type { ServerSession } from "#renderer/sync/session/session-store.ts"

export type DirectorySync = ReturnType<typeof createDirSyncContext>

interface OptimisticPrompt {
  sessionID: string
  messageID: string
  agent: string
  model: ModelRef
  variant?: string | undefined
  parts: readonly Part[]
}

export function createDirSyncContext(
  directory: Directory,
  server: {
    sdk: ServerSDK
    session: ServerSession
    projects: () => readonly Project[]
    /** Updates a session everywhere, before the server has sent the event. */
    applySessionUpdate: (session: Session) => void
    toggleMcp: (name: string) => Promise<void>
  }
) {
  const { sdk, session: sessions } = server
  const { list, withoutEviction } = directory
  const [store, update] = directory.state
  const data: Readonly<DirectoryData> & ServerSession["data"] = mergeProps(store, sessions.data)

  function remember(session: Session) {
    batch(() => list.addSession(sessions.remember(session)))
  }

  async function sync(...input: Parameters<ServerSession["sync"]>) {
    await withoutEviction(sessions.sync(...input))
    const session = sessions.get(input[0])
    if (session) list.addSession(session)
  }

  function addOptimisticMessage({ sessionID, messageID: id, agent, model, variant, parts }: OptimisticPrompt) {
    const choice = { providerID: model.providerID, modelID: model.modelID, ...(variant && { variant }) }
    const message = { id, sessionID, role: "user", time: { created: Date.now() }, agent, model: choice } as const
    sessions.optimistic.add({ sessionID, message, parts })
  }

  /** Does nothing on second-generation servers, which have no archive. Without a time, the session is restored. */
  async function changeArchive(sessionID: string, time: { archived?: number }) {
    if ((await sdk.protocol) !== "v1") return
    server.applySessionUpdate((await sdk.client.session.update({ sessionID, directory: directory.key, time })).data)
  }

  return {
    data,
    /** Changes the fields of the directory. `session.update` changes those of the sessions. */
    update,
    get status() {
      return store.status
    },
    retry: directory.retry,
    get ready() {
      return store.status !== "loading"
    },
    get project() {
      return findById(server.projects(), store.project)
    },
    /** Repositories without a commit belong to the project "global", like all folders outside of a repository. */
    get hasGit() {
      return this.project?.id === "global" ? Boolean(store.vcs.branch) : this.project?.vcs === "git"
    },
    get directory() {
      return store.path.directory
    },
    absolute: (path: string) => `${store.path.directory.replace(/\/$/, "")}/${path.replace(/^\//, "")}`,
    mcp: { toggle: server.toggleMcp },
    /** Trusts the loaded settings of the directory. The server then applies them and opens the directory again. */
    async trustSettings() {
      const { fingerprint } = unwrap(store).trust
      try {
        await sdk.client.trust.agree({ directory: directory.key, fingerprint })
      } finally {
        await directory.loader.loadTrust()
      }
    },
    session: {
      get(sessionID: string) {
        const session = sessions.get(sessionID)
        // Tracks the path, so that the result is updated when the server returns the real path of the directory.
        return session && (session.directory === store.path.directory || list.isThisDirectory(session.directory))
          ? session
          : undefined
      },
      tree: directory.tree,
      remember,
      sync,
      addOptimisticMessage,
      archive: (sessionID: string) => changeArchive(sessionID, { archived: Date.now() }),
      unarchive: (sessionID: string) => changeArchive(sessionID, {}),
      fetch(count = 10) {
        update((draft) => (draft.limit = unwrap(store).limit + count))
        return withoutEviction(list.load())
      },
      more: () => store.session.length >= store.limit,
      update: sessions.update,
      optimistic: sessions.optimistic,
      todo: sessions.todo,
      history: sessions.history,
      evict: sessions.evict,
      dropRequest: sessions.dropRequest
    }
  }
}
