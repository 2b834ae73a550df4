// What stands in the way of a session's prompt, and the agent's task list above it.

import { useParams } from "@solidjs/router"
import { createMemo, createSignal, onCleanup } from "solid-js"
import type { PermissionReply } from "#common/permission.ts"
import { useRequestFailure } from "#renderer/dialogs/failure.ts"
import { activeEditor, editorOf, isEditorComposing } from "#renderer/prompt/composer/handle.ts"
import { createTodoDock, todoState } from "#renderer/prompt/composer/todo-dock.ts"
import { usePermission } from "#renderer/state/permission/permission.ts"
import { sessionTreeRequest } from "#renderer/sync/directory/tree.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { serverErrorStatus } from "#renderer/sync/server/error.ts"
import { useSync } from "#renderer/sync/sync.ts"

/** After so long without a letter, she has seen what takes the editor's place. */
const WRITING_PAUSE_MS = 1000

export type SessionComposerState = ReturnType<typeof createSessionComposerController>

export function createSessionComposerController() {
  const [params, sdk, sync, permission, report] = [
    useParams<{ id?: string }>(),
    useSDK(),
    useSync(),
    usePermission(),
    useRequestFailure()
  ]
  const [responding, setResponding] = createSignal<string>()

  const isWriting = createWriting()

  // A sub-agent's ask stops its parent too, so it shows here.
  const questionRequest = afterWriting(isWriting, () =>
    sessionTreeRequest(sync().session.tree(), sync().data.question, params.id)
  )
  const permissionRequest = afterWriting(isWriting, () => {
    const { directory } = sdk()
    return sessionTreeRequest(
      sync().session.tree(),
      sync().data.permission,
      params.id,
      (request) => !permission.autoResponds(request, directory)
    )
  })
  const blocked = createMemo(() => Boolean(questionRequest() ?? permissionRequest()))
  const permissionResponding = () => responding() !== undefined && responding() === permissionRequest()?.id

  async function decide(reply: PermissionReply) {
    const [request, { session }] = [permissionRequest(), sync()]
    if (!request || permissionResponding()) return
    const { id: requestID, sessionID } = request
    setResponding(requestID)
    try {
      await sdk().api.permission.reply({ sessionID, requestID, reply })
      session.dropRequest(sessionID, requestID)
    } catch (error) {
      // Another window has answered it, or the server has restarted since it asked.
      if (serverErrorStatus(error) === 404) session.dropRequest(sessionID, requestID)
      else report(error)
    } finally {
      setResponding((id) => (id === requestID ? undefined : id))
    }
  }

  const todos = () => (params.id && sync().data.todo[params.id]) || []
  const dock = createTodoDock({
    sessionID: () => params.id,
    state: () =>
      todoState({
        count: todos().length,
        done: todos().every(({ status }) => status === "completed" || status === "cancelled"),
        live: blocked() || sync().data.session_working(params.id ?? "")
      })
  })

  return { questionRequest, permissionRequest, blocked, permissionResponding, decide, todos, ...dock }
}

/** An ask takes the editor's place, and would swallow the next letters of a sentence that is being written. */
function afterWriting<Request>(isWriting: () => boolean, request: () => Request | undefined) {
  const shown = createMemo(() => (isWriting() ? undefined : request()))
  return shown
}

function createWriting() {
  const [hasTyped, setTyped] = createSignal(false)
  let pause: number | undefined
  function follow({ target }: Event) {
    if (!(target instanceof HTMLElement) || !editorOf(target)) return
    setTyped(true)
    clearTimeout(pause)
    pause = window.setTimeout(() => setTyped(false), WRITING_PAUSE_MS)
  }
  document.addEventListener("input", follow)
  onCleanup(() => (document.removeEventListener("input", follow), clearTimeout(pause)))
  // What has just been sent leaves an empty editor.
  return () => isEditorComposing() || (hasTyped() && Boolean(activeEditor()?.element.textContent))
}
