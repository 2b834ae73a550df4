// Switches between files without losing text.

import { createSignal, onCleanup } from "solid-js"
import { createFreshness } from "#renderer/kit/freshness.ts"
import type { OpenFile } from "#renderer/latex/source/file/open-file.ts"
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
    // A shared text is always up to date. Reopening it would only lose the cursor and the undo history.
    if (path === state.path && file.joinedSession()) return
    // Text in a shared document needs no question, unless it can't be stored.
    if (saver.saving() || (file.session() && !state.conflict && file.dirty())) await saver.save()
    if (isWanted() && file.dirty() && !(await askToDiscard())) return
    if (isWanted() && !isLocked() && tab.hasFile(path)) await file.open(path)
  }

  /** Without a session, changes by others don't arrive. So an unchanged file is reloaded if a newer version exists. */
  async function reloadIfOutdated() {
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

  return {
    openFile,
    reloadIfOutdated,
    discardQuestion: { isOpen: () => question() !== undefined, answer: answerDiscard }
  }
}
