// The queue of follow-up prompts, which are sent one by one when the session's current turn has ended. All windows
// share it.

import { createEffect, createMemo, createSignal, on } from "solid-js"
import { createState, snapshot } from "#renderer/kit/state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { persisted, updateUnderLock } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import { showFailure } from "#renderer/prompt/send/failure.ts"
import { type FollowupDraft, type FollowupEdit, sendFollowupDraft } from "#renderer/prompt/send/followup.ts"
import type { SessionAddress, TargetServer } from "#renderer/prompt/send/post.ts"
import { isArchived } from "#renderer/sync/directory/trim.ts"

const EMPTY_QUEUE: { items: FollowupDraft[] } = { items: [] }
const OTHER_WINDOW_DELAY_MS = 250

export function createFollowupQueue(firstServer: TargetServer, { sessionID, directory }: SessionAddress) {
  const platform = usePlatform()
  const { t } = useLanguage()
  const [server, setServer] = createSignal(firstServer)
  const target = Persist.prompt(Persist.serverSession(firstServer.sdk.scope, directory, sessionID, "followups"))
  const [stored] = persisted(target, EMPTY_QUEUE, platform)
  const changeQueue = (apply: (queue: typeof EMPTY_QUEUE) => void) =>
    updateUnderLock(target, EMPTY_QUEUE, apply, platform)
  const findDraft = (id: string) => stored.items.find((item) => item.id === id)
  const removeDraft = (id: string) =>
    changeQueue((queue) => (queue.items = queue.items.filter((item) => item.id !== id)))
  // Prompts left by an earlier run of the app may be outdated, so the queue starts paused.
  const [state, update] = createState<{
    paused: boolean
    busy: boolean
    failed?: string | undefined
    edit?: FollowupEdit | undefined
  }>({ paused: true, busy: false })

  function add(draft: FollowupDraft) {
    void changeQueue((queue) => {
      if (queue.items.length === 0) update((status) => (status.paused = false))
      queue.items.push(snapshot(draft))
    })
  }

  /** Returns true if the server has received the prompt. Never rejects. */
  async function send(id: string, { manual = false } = {}) {
    if (state.busy || !findDraft(id)) return false
    update((status) => Object.assign(status, { busy: true, failed: undefined }, manual && { paused: false }))
    try {
      return await deliver(id)
    } catch (error) {
      update((status) => (status.failed = id))
      showFailure(t("prompt.toast.sendFailed"), error, t)
      return false
    } finally {
      update((status) => (status.busy = false))
    }
  }

  async function deliver(id: string) {
    const changeDraft = (apply: (draft: FollowupDraft) => void) =>
      changeQueue(({ items }) => items.filter((item) => item.id === id).forEach(apply))
    const isSent = await sendFollowupDraft({
      server: server(),
      sessionID,
      async read() {
        let draft: FollowupDraft | undefined
        await changeDraft((stored) => (draft = snapshot(stored)))
        return draft
      },
      openBlobs: platform.draftStore.openBlobs,
      optimisticBusy: true,
      onAttempt: (messageID) => changeDraft((draft) => (draft.messageID = messageID))
    })
    await (isSent ? removeDraft(id) : new Promise((resume) => setTimeout(resume, OTHER_WINDOW_DELAY_MS)))
    return isSent
  }

  async function edit(id: string) {
    if (state.busy || !findDraft(id)) return
    update((status) => (status.busy = true))
    try {
      // Undefined if another window has sent it meanwhile.
      const draft = await takeDraft(id)
      if (!draft) return
      const { prompt, context, messageID } = draft
      update((status) => {
        status.edit = { id, prompt, context, messageID }
        if (status.failed === id) status.failed = undefined
      })
    } finally {
      update((status) => (status.busy = false))
    }
  }

  async function takeDraft(id: string) {
    let draft: FollowupDraft | undefined
    await changeQueue((queue) => {
      draft = snapshot(queue.items.find((item) => item.id === id))
      queue.items = queue.items.filter((item) => item.id !== id)
    })
    return draft
  }

  function nextToSend() {
    if (state.paused || state.busy || (state.failed && findDraft(state.failed))) return undefined
    const { data } = server().sync.session
    const isAsking = data.permission[sessionID]?.length || data.question[sessionID]?.length
    const session = data.info[sessionID]
    return !session || session.revert || isAsking || data.session_working(sessionID) ? undefined : stored.items[0]?.id
  }

  /**
   * Whether the last answer failed or was stopped, to which follow-ups usually refer, or the session was archived, maybe
   * in another window. A prompt would restore it.
   */
  function mustWaitForUser() {
    const { data } = server().sync.session
    const session = data.info[sessionID]
    const last = data.message[sessionID]?.at(-1)
    return (session && isArchived(session)) || (last?.role === "assistant" && last.error !== undefined)
  }

  // Windows aren't notified when another one sends a prompt, so each turn removes the prompts that have arrived. The
  // other window may not know that yet. A prompt that this window is sending is removed by `deliver`.
  const turnKey = createMemo(() => {
    const { data } = server().sync.session
    const lastPrompt = data.message[sessionID]?.findLast(({ role }) => role === "user")
    return `${lastPrompt?.id} ${data.session_working(sessionID)}`
  })
  const removeArrived = (queue: typeof EMPTY_QUEUE) => {
    const arrivedIDs = new Set(server().sync.session.data.message[sessionID]?.map(({ id }) => id))
    const hasArrived = ({ id, messageID = "" }: FollowupDraft) => id !== state.failed && arrivedIDs.has(messageID)
    queue.items = queue.items.filter((item) => !hasArrived(item))
  }
  createEffect(on(turnKey, () => void changeQueue(state.busy ? () => {} : removeArrived), { defer: true }))

  const pause = () => update((status) => (status.paused = true))
  createEffect(on(nextToSend, (id) => id && void (mustWaitForUser() ? pause() : send(id))))

  return {
    state,
    items: (): readonly FollowupDraft[] => stored.items,
    add,
    send,
    edit,
    pause,
    clearEdit: () => update((status) => (status.edit = undefined)),
    /** Replaces the server's clients, which are created again when its credentials change. */
    setServer
  }
}
