// Going from one file to another without losing text.

import { createSignal, onCleanup } from "solid-js"
import { createFreshness } from "#renderer/kit/freshness.ts"
import type { OpenFile } from "#renderer/latex/source/file/open.ts"
import type { LatexSaver } from "#renderer/latex/source/save/saver.ts"
import type { TabContext } from "#renderer/latex/source/source-context.ts"

export type Switching = ReturnType<typeof createSwitching>

export function createSwitching(tab: TabContext, file: OpenFile, saver: LatexSaver) {
  const { state, props } = tab
  const requests = createFreshness()
  const [question, setQuestion] = createSignal<PromiseWithResolvers<boolean>>()
  onCleanup(() => answerDiscard(false))

  async function openFile(path: string) {
    const isLocked = () => props.deleting || props.reviewing || (state.saving && !saver.saving())
    if (isLocked() || !tab.hasFile(path)) return
    const isWanted = requests.supersede()
    // A shared text is up to date by itself; opening it again would only lose the cursor and the undo history.
    if (path === state.path && file.joined()) return
    // What was typed into a shared text is in the file already, so there is nothing to discard unless storing fails.
    if (saver.saving() || (file.joined() && file.dirty())) await saver.save()
    if (isWanted() && file.dirty() && !(await askToDiscard())) return
    if (isWanted() && !isLocked() && tab.hasFile(path)) await file.open(path)
  }

  /** Without a session nothing brings the changes of others, so a clean file is read again when it has fallen behind. */
  async function catchUp() {
    const listed = state.files.find(({ path }) => path === state.path)
    const isBusy = state.loading || state.composing || state.conflict || saver.saving()
    if (file.session() || file.dirty() || isBusy) return
    if ((listed?.version ?? 0) > state.version) await file.open(state.path)
  }

  function askToDiscard() {
    answerDiscard(false)
    return setQuestion(Promise.withResolvers<boolean>()).promise
  }

  function answerDiscard(isDiscarded: boolean) {
    question()?.resolve(isDiscarded)
    setQuestion(undefined)
  }

  return { openFile, catchUp, discardQuestion: { isOpen: () => question() !== undefined, answer: answerDiscard } }
}
