import { createSignal } from "solid-js"
import type { DocumentFilter } from "#renderer/documents/types.ts"
import { ShellDocumentsHome } from "#renderer/workbench/documents/home.tsx"

/** The content of a LaTeX tab without a project. */
export default function LatexWorkspace(props: { active: boolean }) {
  const [filter, setFilter] = createSignal<DocumentFilter>("latex")
  return <ShellDocumentsHome active={props.active} filter={filter()} onFilter={setFilter} />
}
