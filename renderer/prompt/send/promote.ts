// Turns a draft into a session, for the first prompt as well as for a menu that needs an existing session.

import { batch, createComputed, createRoot, createSignal } from "solid-js"
import type { Session } from "#common/records/session.ts"
import { snapshot } from "#renderer/kit/state.ts"
import { base64Encode } from "#renderer/platform/base64.ts"
import { ScopedKey } from "#renderer/platform/scope.ts"
import { isEditorComposing, untilCompositionEnds } from "#renderer/prompt/composer/handle.ts"
import type { TargetServer } from "#renderer/prompt/send/post.ts"
import { type PromptSession, tabPrompt } from "#renderer/prompt/state/prompt-session.ts"
import type { PromptState } from "#renderer/prompt/state/prompt-state.ts"
import { announceQuorvelSessionCreated, captureQuorvelSessionPreparation } from "#renderer/state/tabs/preparation.ts"
import type { Tabs } from "#renderer/state/tabs/tabs.ts"
import { upsert } from "#renderer/sync/read/sorted.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"

interface DraftPromotion {
  server: TargetServer
  tabs: Tabs
  draftID: string
  directory: string
  /** "main" or undefined for the directory itself, "create" for a new worktree, or the path of another checkout. */
  worktree?: string | undefined
  /** The draft's prompt. The session starts with a copy of it. */
  prompt: PromptSession
  /** An abort takes effect after the current step. */
  signal?: AbortSignal | undefined
  /** Called just before the session is announced and shown. */
  onCreated?: ((session: Session, prompt: PromptSession) => void) | undefined
}

/** The sessions of attempts that failed or timed out halfway, so that a retry doesn't create a second one. */
const createdSessions = new Map<string, Promise<Session>>()

const promoting = new WeakMap<PromptSession, DraftPromotion>()

/** True until the session's page has replaced the draft. Sending from this prompt would create a second session. */
export const isBeingPromoted = (prompt: PromptSession) => promoting.has(prompt)

const replacements = new WeakMap<PromptState, PromptState>()

/** Returns the prompt that gets a file which was still being read when its draft became a session. */
export const replacementOf = (prompt: PromptState) => replacements.get(prompt) ?? prompt

const [successors, setSuccessors] = createSignal<ReadonlyMap<DraftPromotion, string>>(new Map())

/** True while the draft is still shown in place of the session. A list would otherwise contain both. */
export const isStillDraft = (sessionID: string) => [...successors().values()].includes(sessionID)

export async function promoteDraftToSession(input: DraftPromotion) {
  promoting.set(input.prompt, input)
  const releaseDraft = input.tabs.reserveDraft(input.draftID)
  function release() {
    releaseDraft()
    if (promoting.get(input.prompt) === input) promoting.delete(input.prompt)
    setSuccessors((all) => new Map([...all].filter(([promotion]) => promotion !== input)))
  }
  // The current step may never finish, and the draft must accept a prompt again.
  input.signal?.addEventListener("abort", release)
  const { session, shown } = await promote(input).catch((error: unknown) => {
    release()
    throw error
  })
  const done = shown.finally(release)
  // The page waits for the end of a composition, but the first prompt needn't.
  if (isEditorComposing()) done.catch((error: unknown) => console.error("Could not show the new session", error))
  else await done
  return session
}

async function promote(input: DraftPromotion) {
  const { server, tabs, draftID, directory, worktree = "main", signal } = input
  const { scope, url: serverURL } = server.sdk
  const key = ScopedKey.from(scope, draftID, directory, worktree)

  await input.prompt.ready.promise
  signal?.throwIfAborted()
  const prepare = captureQuorvelSessionPreparation({ directory, draftID, serverURL })
  const recordSuccessor = (sessionID: string) => setSuccessors((all) => new Map(all).set(input, sessionID))
  const creation = createdSessions.get(key) ?? createSession(server, directory, worktree, recordSuccessor)
  createdSessions.set(key, creation)
  const session = await creation.catch((error: unknown) => {
    createdSessions.delete(key)
    throw error
  })
  signal?.throwIfAborted()
  recordSuccessor(session.id)
  await prepare(session.id, session.directory)

  const tab = { type: "session", server: ServerConnection.key(server.sdk.server), sessionId: session.id } as const
  const prompt = tabPrompt(tabs, tab, scope, { dir: base64Encode(session.directory), id: session.id })
  await prompt.ready.promise
  signal?.throwIfAborted()

  createdSessions.delete(key)
  const stopCopying = keepCopying(input.prompt, prompt)
  async function show() {
    seed(server, session)
    input.onCreated?.(session, prompt)
    announceQuorvelSessionCreated(session.id, session.directory, draftID)
    await untilCompositionEnds()
    await tabs.promoteDraft(draftID, { ...tab, directory: session.directory })
    replacements.set(input.prompt, prompt)
  }
  return { session, shown: show().finally(stopCopying) }
}

async function createSession(
  { sdk }: TargetServer,
  directory: string,
  worktree: string,
  onAnnounced: (sessionID: string) => void
) {
  const makeWorktree = async () => (await sdk.client.worktree.create({ directory })).data
  const existingDirectory = worktree === "main" ? directory : worktree
  const location = {
    directory:
      worktree === "create" ? (await sdk.worktrees.create(directory, makeWorktree)).directory : existingDirectory
  }
  // The event may arrive before the response.
  const stop = sdk.event.listen(({ name, details }) => {
    if (name === location.directory && details.type === "session.created") onAnnounced(details.properties.info.id)
  })
  return sdk.createApi(location.directory).session.create({ location }).finally(stop)
}

/** Adds the session to the list before its event has arrived, so that its page opens without a request. */
function seed({ sync }: TargetServer, session: Session) {
  batch(() => {
    sync.session.remember(snapshot(session))
    const [, update] = sync.peek(session.directory, { bootstrap: false })
    update((draft) => upsert(draft.session, session))
  })
}

/** Copies what the user types in the draft's editor until the session's page has replaced it. */
function keepCopying(from: PromptSession, to: PromptSession) {
  const copy = () => to.update((draft) => Object.assign(draft, snapshot(from.record)))
  copy()
  return createRoot((stop) => {
    // The draft is also emptied when it is discarded, which must not be copied.
    createComputed(() => {
      if (!from.dirty()) return
      to.set(from.current(), from.cursor())
      to.setMode(from.mode())
    })
    return stop
  })
}
