// Which question or permission request blocks the prompt of a session, and when the agent's task list shows above it.

import { useParams } from "@solidjs/router"
import { createMemo, createSignal, onCleanup } from "solid-js"
import type { PermissionReply } from "#common/records/permission.ts"
import { isEndedTodo } from "#common/tool/todo.ts"
import { useRequestFailure } from "#renderer/dialogs/failure.ts"
import { activeEditor, editorOf, isEditorComposing } from "#renderer/prompt/composer/handle.ts"
import { createTodoDock, todoState } from "#renderer/session/dock/todo-dock-state.ts"
import { usePermission } from "#renderer/state/permission/permission.ts"
import { sessionTreeRequest } from "#renderer/sync/directory/tree.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"

/** A request replaces the editor once the user hasn't typed for this long. */
const WRITING_PAUSE_MS = 1000

export type SessionComposerState = ReturnType<typeof createSessionComposerController>

export function createSessionComposerController() {
  const params = useParams<{ id?: string }>()
  const sdk = useSDK()
  const sync = useSync()
  const permission = usePermission()
  const report = useRequestFailure()
  const [responding, setResponding] = createSignal<string>()

  const isWriting = createTypingState()

  // Requests of subagents count too, because the parent waits for the subagent.
  const questionRequest = hideWhileTyping(isWriting, () =>
    sessionTreeRequest(sync().session.tree(), sync().data.question, params.id)
  )
  const permissionRequest = hideWhileTyping(isWriting, () => {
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
    const request = permissionRequest()
    if (!request || permissionResponding()) return
    const { id: requestID, sessionID } = request
    setResponding(requestID)
    await permission
      .reply({ sessionID, requestID, reply, directory: sdk().directory })
      .catch(report)
      .finally(() => setResponding((id) => (id === requestID ? undefined : id)))
  }

  const todos = () => (params.id && sync().data.todo[params.id]) || []
  const dock = createTodoDock({
    sessionID: () => params.id,
    state: () =>
      todoState({
        count: todos().length,
        done: todos().every(isEndedTodo),
        live: blocked() || sync().data.session_working(params.id ?? "")
      })
  })

  return { questionRequest, permissionRequest, blocked, permissionResponding, decide, todos, ...dock }
}

/** Delays a request while the user is typing: it replaces the editor, and the next keys would be lost. */
function hideWhileTyping<Request>(isWriting: () => boolean, request: () => Request | undefined) {
  const shown = createMemo(() => (isWriting() ? undefined : request()))
  return shown
}

function createTypingState() {
  const [hasTyped, setTyped] = createSignal(false)
  let timer: number | undefined
  function handleInput({ target }: Event) {
    if (!(target instanceof HTMLElement) || !editorOf(target)) return
    setTyped(true)
    clearTimeout(timer)
    timer = window.setTimeout(() => setTyped(false), WRITING_PAUSE_MS)
  }
  document.addEventListener("input", handleInput)
  onCleanup(() => (document.removeEventListener("input", handleInput), clearTimeout(timer)))
  // An empty editor has just been sent, so the user isn't in the middle of a sentence.
  return () => isEditorComposing() || (hasTyped() && Boolean(activeEditor()?.element.textContent))
}
