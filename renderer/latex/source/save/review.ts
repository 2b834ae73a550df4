// Readies the open file for a decision on proposals, and brings the result into it.

import type { ReviewOutcome } from "#common/latex/records.ts"
import type { OpenFile } from "#renderer/latex/source/file/open.ts"
import type { Project } from "#renderer/latex/source/project/project.ts"
import type { TabContext } from "#renderer/latex/source/source-context.ts"

type ChangedFile = NonNullable<ReviewOutcome["files"]>[number]

/** `settle` stores the open text, for which nobody may type. */
export function createLatexReviewing(
  { state, setState, isCurrent }: TabContext,
  { project, file, settle }: { project: Project; file: OpenFile; settle: () => Promise<boolean> }
) {
  let sharedBefore = ""

  /** The service merges what is typed into a shared text with what it is about to change there. */
  async function prepareReview() {
    const session = file.joined()
    if (!session) return settle()
    const isStored = (await session.waitForSync()) && (await session.waitForPersistence())
    sharedBefore = session.content()
    return isStored
  }

  /** The answer tells whether the tab took the result. It rejects when the file list can't be read afterwards. */
  async function applyReview({ files = [] }: Pick<ReviewOutcome, "files">) {
    const changed = files.find(({ path }) => path === state.path)
    if (changed && isCurrent() && !(await take(changed))) return false
    if (files.length > 0 && isCurrent()) await project.refreshFiles()
    return isCurrent()
  }

  async function take({ content, version, collab }: ChangedFile) {
    const [session, isOpen] = [file.session(), file.hold()]
    if (session && !((await session.waitForSync()) && isOpen())) return false
    const arrivesByItself = session && (collab === "applied" || collab === "skipped")
    if (arrivesByItself) {
      setState({ version: Math.max(version, state.version) })
      return true
    }
    // What has been typed meanwhile is not in the result, which would replace it.
    if (file.dirty() || (session && session.content() !== sharedBefore)) return false
    session?.replace(content)
    setState({ content, saved: content, version })
    return true
  }

  return { prepareReview, applyReview }
}
