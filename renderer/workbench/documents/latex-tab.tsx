import { createSignal } from "solid-js"
import type { DocumentFilter } from "#renderer/documents/types.ts"
import { ShellDocumentsHome } from "#renderer/workbench/documents/home.tsx"

/** What a LaTeX tab shows while it has no project. */
export default function LatexWorkspace(props: { active: boolean }) {
  const [filter, setFilter] = createSignal<DocumentFilter>("latex")
  return <ShellDocumentsHome active={props.active} filter={filter()} onFilter={setFilter} />
}
