// Passes material from the panels to a message box: quotes are inserted into its prompt, requests are sent directly.

import { latexSelectionLimit } from "#renderer/platform/event/handoff.ts"
import { answerRequests } from "#renderer/platform/event/window.ts"
import { type EditorHandle, focusEditor, isEditorShown } from "#renderer/prompt/composer/handle.ts"
import {
  appendKnowledgeReference,
  appendLatexSelection,
  latexCompileFixParts,
  wordInputParts
} from "#renderer/prompt/handoff/payload.ts"
import { type Prompt, promptLength } from "#renderer/prompt/state/parts.ts"
import type { PromptSession } from "#renderer/prompt/state/prompt-session.ts"

export interface HandoffComposer {
  prompt: Pick<PromptSession, "ready" | "current" | "mode" | "set">
  editor: () => EditorHandle | undefined
  session: () => string | undefined
  /** Shows the conversation, which a document may cover, so that the user sees the result of the request. */
  reveal: () => void
  /** Returning false refuses the request. */
  beforeSubmit: () => boolean | Promise<boolean>
  /** Sends these parts, and leaves the editor's text unchanged. Resolves to whether they were sent. */
  send: (prompt: Prompt) => Promise<boolean>
}

/** Returns a function that stops listening. */
export function registerHandoffs(composer: HandoffComposer) {
  let isStopped = false
  const kindsBeingSent = new Set<string>()

  function isAvailable() {
    const editor = composer.editor()
    return (
      !isStopped && composer.prompt.ready() && composer.prompt.mode() === "normal" && !!editor && isEditorShown(editor)
    )
  }

  function insert(append: (prompt: Prompt) => Prompt) {
    if (!isAvailable()) return false
    composer.reveal()
    const prompt = append(composer.prompt.current())
    composer.prompt.set(prompt, promptLength(prompt))
    queueMicrotask(() => isAvailable() && focusEditor(composer.editor(), promptLength(prompt)))
    return true
  }

  /** Sends only one request of a kind at a time. */
  function submit(
    kind: string,
    request: { sessionID: string | undefined; isCurrent?: () => boolean },
    parts: () => Prompt
  ) {
    const isWanted = () => isAvailable() && request.sessionID === composer.session() && (request.isCurrent?.() ?? true)
    if (kindsBeingSent.has(kind) || !isWanted()) return undefined
    const send = async () => (await composer.beforeSubmit()) && isWanted() && composer.send(parts())
    composer.reveal()
    // The pressed button is disabled while its request is being sent, and would drop the focus.
    if (document.activeElement?.matches(":disabled")) focusEditor(composer.editor())
    kindsBeingSent.add(kind)
    return send()
      .catch((error: unknown) => {
        console.warn(`The request of "${kind}" was not sent`, error)
        return false
      })
      .finally(() => kindsBeingSent.delete(kind))
  }

  const stops = [
    answerRequests("quorvel:latex-selection", ({ selection }) => {
      const { projectID, path, text } = selection
      if (!projectID || !path || !text.trim() || text.length > latexSelectionLimit) return undefined
      return insert((prompt) => appendLatexSelection(prompt, selection))
    }),
    answerRequests("quorvel:knowledge-reference", ({ reference }) =>
      reference.title ? insert((prompt) => appendKnowledgeReference(prompt, reference)) : undefined
    ),
    answerRequests("quorvel:word-input", (request) => {
      const { documentID, selection, blocks } = request.context
      if (!documentID || !selection.trim() || !Array.isArray(blocks)) return undefined
      return submit("word-input", request, () => wordInputParts(request))
    }),
    answerRequests("quorvel:latex-compile-fix", (request) =>
      submit("latex-compile-fix", request, () => latexCompileFixParts(request))
    )
  ]

  return () => {
    isStopped = true
    for (const stop of stops) stop()
  }
}
