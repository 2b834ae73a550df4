// Brings the result of an accepted or rejected proposal into the open file.

import type { ReviewOutcome } from "#common/latex/records.ts"
import type { TabContext } from "../context.ts"
import type { OpenFile } from "../file/open.ts"
import type { Project } from "../project/project.ts"

type ChangedFile = NonNullable<ReviewOutcome["files"]>[number]

/** The answer tells whether the tab took the result. It rejects when the file list can't be read afterwards. */
export function applyLatexReview({ state, setState, isCurrent }: TabContext, project: Project, file: OpenFile) {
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
    if (file.dirty()) return false
    session?.replace(content)
    setState({ content, saved: content, version })
    return true
  }

  return applyReview
}
