// A composer's side of the hand-offs: quotes go into its prompt, requests are sent past it.

import { type EditorHandle, focusEditor, isEditorShown } from "../composer/handle.ts"
import { type Prompt, promptLength, type PromptMode } from "../state/parts.ts"
import type { PromptSession } from "../state/stored.ts"
import { appendKnowledgeReference, appendLatexSelection, latexCompileFixParts, wordInputParts } from "./payload.ts"
import {
  type Handled,
  KNOWLEDGE_REFERENCE_EVENT,
  LATEX_COMPILE_FIX_EVENT,
  LATEX_SELECTION_EVENT,
  latexSelectionLimit,
  WORD_INPUT_EVENT
} from "./requests.ts"

export interface HandoffComposer {
  prompt: Pick<PromptSession, "ready" | "current" | "set">
  editor: () => EditorHandle | undefined
  mode: () => PromptMode
  session: () => string | undefined
  /** False refuses. */
  beforeSubmit: () => boolean | Promise<boolean>
  /** Sends these parts and leaves the editor as it is. Answers whether they went. */
  send: (prompt: Prompt) => Promise<boolean>
}

/** Answers the function that ends the listening. */
export function registerHandoffs(composer: HandoffComposer) {
  const listening = new AbortController()
  const { signal } = listening
  const sending = new Set<string>()

  function isAvailable() {
    const editor = composer.editor()
    return (
      !signal.aborted && composer.prompt.ready() && composer.mode() === "normal" && !!editor && isEditorShown(editor)
    )
  }

  function insert(detail: Handled, append: (prompt: Prompt) => Prompt) {
    if (detail.handled) return
    detail.handled = isAvailable()
    if (!detail.handled) return
    const prompt = append(composer.prompt.current())
    composer.prompt.set(prompt, promptLength(prompt))
    queueMicrotask(() => isAvailable() && focusEditor(composer.editor(), promptLength(prompt)))
  }

  /** One request of a kind at a time. */
  function submit(
    kind: string,
    detail: Handled & { sessionID: string | undefined; isCurrent?: () => boolean },
    parts: () => Prompt
  ) {
    const isWanted = () => isAvailable() && detail.sessionID === composer.session() && (detail.isCurrent?.() ?? true)
    if (detail.handled || sending.has(kind) || !isWanted()) return
    const send = async () => (await composer.beforeSubmit()) && isWanted() && composer.send(parts())
    sending.add(kind)
    detail.handled = send()
      .catch((error: unknown) => {
        console.warn(`The request of "${kind}" was not sent`, error)
        return false
      })
      .finally(() => sending.delete(kind))
  }

  const listen = <Type extends keyof WindowEventMap>(type: Type, receive: (event: WindowEventMap[Type]) => void) =>
    addEventListener(type, receive, { signal })

  listen(LATEX_SELECTION_EVENT, ({ detail }) => {
    const { projectID, path, text } = detail.selection
    if (!projectID || !path || !text.trim() || text.length > latexSelectionLimit) return
    insert(detail, (prompt) => appendLatexSelection(prompt, detail.selection))
  })
  listen(KNOWLEDGE_REFERENCE_EVENT, ({ detail }) => {
    if (detail.reference.title) insert(detail, (prompt) => appendKnowledgeReference(prompt, detail.reference))
  })
  listen(WORD_INPUT_EVENT, ({ type, detail }) => {
    const { documentID, selection, blocks } = detail.context
    if (!documentID || !selection.trim() || !Array.isArray(blocks)) return
    submit(type, detail, () => wordInputParts(detail))
  })
  listen(LATEX_COMPILE_FIX_EVENT, ({ type, detail }) => submit(type, detail, () => latexCompileFixParts(detail)))

  return () => listening.abort()
}
