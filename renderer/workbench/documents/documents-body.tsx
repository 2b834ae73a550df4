/*
 * Shows the documents home in its panel. The filter lives in the shell's state, so it outlasts
 * this component.
 */
import { ShellDocumentsHome } from "#renderer/workbench/documents/home.tsx"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"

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
