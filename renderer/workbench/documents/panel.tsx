/*
 * Shows the documents home, inactive while a panel detail is open, and keeps its filter in the
 * shell's state.
 */
import { useShell } from "../shell/context.ts"
import { ShellDocumentsHome } from "./home.tsx"

export default function DocumentsPanel() {
  const { state, setState } = useShell()
  return (
    <ShellDocumentsHome
      active={state.panel === "documents" && !state.panelDetail}
      filter={state.documentFilter}
      onFilter={(documentFilter) => setState({ documentFilter })}
    />
  )
}
