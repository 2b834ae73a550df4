// Earlier versions stored what was begun in the classic design with its directory, where no list showed it. This makes
// drafts of these texts, once for each server.

import { type Accessor, createEffect, createRoot, getOwner, onCleanup, untrack } from "solid-js"
import { base64Encode } from "#renderer/platform/base64.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { flushPersisted, updateUnderLock } from "#renderer/platform/storage/persisted.ts"
import { readStored } from "#renderer/platform/storage/read.ts"
import { Persist, sessionPromptTarget } from "#renderer/platform/storage/target.ts"
import { createPromptSession, movePrompt } from "#renderer/prompt/state/prompt-session.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import type { DraftTab } from "#renderer/state/tabs/window-tab.ts"
import type { ServerBundle } from "#renderer/sync/server/bundle.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"

/** Starts when the server's conversations are listed, because closed projects are known only from them. */
export function adoptStoredPrompts(bundle: Accessor<ServerBundle>, isAuthorized: Accessor<boolean>) {
  const platform = usePlatform()
  const tabs = useTabs()
  const owner = getOwner()
  let isDisposed = false
  onCleanup(() => (isDisposed = true))

  createEffect(() => {
    const { sdk, sync } = bundle()
    const isReady = isAuthorized() && tabs.ready() && sync.homeSessions.status() === "loaded"
    const adoptOnce = () => adoptAll(untrack(bundle))
    // Two windows at once would make two drafts of each text.
    const adopting = isReady && (isSecureContext ? navigator.locks.request("stored-prompts", adoptOnce) : adoptOnce())
    if (adopting) adopting.catch(logFailure(`look for unsent texts on ${sdk.scope}`))
  })

  async function adoptAll({ sdk, sync, projects }: ServerBundle) {
    const target = Persist.serverGlobal(sdk.scope, "prompts.adopted")
    let isDone = false
    await updateUnderLock(target, { done: false }, (draft) => void (isDone = draft.done), platform)
    if (isDone) return
    const sessions = [...sync.homeSessions.sessions(), ...sync.homeSessions.archived()]
    const ownFolders = ServerConnection.builtin(sdk.server) && (await platform.quorvel?.managedWorkspace?.list())
    const directories = [
      ...sessions.map(({ directory }) => directory),
      ...projects.list().map(({ worktree }) => worktree),
      ...(ownFolders || [])
    ]
    for (const directory of new Set(directories)) {
      if (isDisposed) return
      await adopt(sdk, directory)
    }
    await flushPersisted(platform)
    await updateUnderLock(target, { done: false }, (draft) => void (draft.done = true), platform)
  }

  async function adopt({ scope, server }: ServerBundle["sdk"], directory: string) {
    const dir = base64Encode(directory)
    if ((await readStored(sessionPromptTarget(scope, dir), platform)) === null) return
    const draft: DraftTab = {
      type: "draft",
      server: ServerConnection.key(server),
      draftID: crypto.randomUUID(),
      directory
    }
    await createRoot(async (dispose) => {
      const [from, to] = [{ dir }, draft].map((place) => createPromptSession(tabs, scope, place))
      await movePrompt(from!, to!, () => tabs.listDraft(draft)).finally(dispose)
    }, owner)
  }
}
