/*
 * Chooses the translation key for a panel's name, such as `quorvel.module.latex`. The function
 * that the hook returns reads the scholar path at each call, so a label in JSX changes when the
 * path does.
 */
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { Panel } from "#renderer/workbench/shell/modules.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import { SCHOLAR_PATH } from "#renderer/workbench/shell/state/scholar.ts"

/** The question panel also shows the profiles of scholars. */
export const isScholarPanel = (panel: Panel | null, scholarPath: string) =>
  panel === "question" && scholarPath.startsWith(SCHOLAR_PATH)

export function usePanelLabel() {
  const [{ state }, { t }] = [useShell(), useLanguage()]
  return (panel: Panel) =>
    t(isScholarPanel(panel, state.scholarPath) ? "quorvel.scholar.profiles" : `quorvel.module.${panel}`)
}
