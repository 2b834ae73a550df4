// Prepares the open file for a review decision, and applies the outcome.

import type { ReviewOutcome } from "#common/latex/records.ts"
import type { OpenFile } from "#renderer/latex/source/file/open-file.ts"
import type { Project } from "#renderer/latex/source/project.ts"
import type { TabContext } from "#renderer/latex/source/source-context.ts"

type ChangedFile = NonNullable<ReviewOutcome["files"]>[number]

/** `ensureSaved` stores the open text. The editor must be locked meanwhile. */
export function createReviewOperations(
  { state, setState, isCurrent }: TabContext,
  { project, file, ensureSaved }: { project: Project; file: OpenFile; ensureSaved: () => Promise<boolean> }
) {
  let textBeforeReview = ""

  /** A shared text needs no lock: the service merges typing with its own changes. */
  async function prepareReview() {
    const session = file.joinedSession()
    if (!session) return ensureSaved()
    const isStored = (await session.waitForSync()) && (await session.waitForPersistence())
    textBeforeReview = session.content()
    return isStored
  }

  /** Returns whether the tab has applied the outcome. Rejects if the file list can't be loaded afterwards. */
  async function applyReview({ files = [] }: Pick<ReviewOutcome, "files">) {
    const changed = files.find(({ path }) => path === state.path)
    if (changed && isCurrent() && !(await applyChange(changed))) return false
    if (files.length > 0 && isCurrent()) await project.refreshFiles()
    return isCurrent()
  }

  async function applyChange({ content, version, collab }: ChangedFile) {
    const session = file.session()
    const isOpen = file.capture()
    if (session && !((await session.waitForSync()) && isOpen())) return false
    const arrivesByItself = session && (collab === "applied" || collab === "skipped")
    if (arrivesByItself) {
      setState({ version: Math.max(version, state.version) })
      return true
    }
    // The outcome lacks what was typed in the meantime, and would overwrite it.
    if (file.dirty() || (session && session.content() !== textBeforeReview)) return false
    session?.replace(content)
    setState({ content, saved: content, version })
    return true
  }

  return { prepareReview, applyReview }
}
