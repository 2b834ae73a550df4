// Saves a file that has no collaboration session, guarded by the version that the edit started from.

import { refusals } from "#renderer/latex/source/actions/refusal.ts"
import type { OpenFile } from "#renderer/latex/source/file/open.ts"
import { type StoredText, versionIn } from "#renderer/latex/source/file/record.ts"
import type { TabContext } from "#renderer/latex/source/source-context.ts"
import { failed } from "#renderer/platform/failed.ts"

/** Its `save` goes on until what was typed meanwhile is stored too. */
export function createLatexSaveQueue(tab: TabContext, file: OpenFile, blocked: () => boolean) {
  const { state, setState, props, t } = tab
  /** The texts of writes that seemed to fail. Any of them may have been stored, and only the answer lost. */
  const unanswered = new Set<string>()

  async function save() {
    const isOpen = file.hold()
    while (file.dirty()) {
      if (blocked()) return false
      const { content, saved, version } = state
      const written = await write({ content, version })
      if (written === "disk-full") return isOpen() && refusals(tab).refuse("diskFull")
      const stored = written ?? (isOpen() ? await file.readStored() : undefined)
      if (!isOpen()) return false
      if (!written) unanswered.add(content)

      if (!stored || (stored.version === version && stored.content !== content)) return fail()
      const isOwnText = stored.content === content || stored.content === saved || unanswered.has(stored.content)
      if (!isOwnText) return fail(stored)
      unanswered.clear()
      setState({ saved: stored.content, version: stored.version })
    }
    return true
  }

  async function write({ content, version }: StoredText) {
    const answer = await props.bridge.latex
      .save(state.projectID, state.path, content, version)
      .catch(failed("save a LaTeX file"))
    if (answer?.ok === false && answer.code === "disk-full") return answer.code
    const stored = answer?.ok ? versionIn(answer.value) : 0
    return stored >= version ? { content, version: stored } : undefined
  }

  function fail(conflict?: StoredText) {
    // The notice of a conflict says itself that nothing is saved.
    setState(conflict ? { error: "", conflict, conflictOpen: true } : { error: t("quorvel.latex.saveFailed") })
    return false
  }

  return { save }
}
