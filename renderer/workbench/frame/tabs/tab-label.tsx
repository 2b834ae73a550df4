import { Match, Switch } from "solid-js"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { LambrekDocumentIcon } from "#renderer/session/documents/icon.tsx"
import type { Panel } from "#renderer/workbench/shell/modules.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import { SCHOLAR_PATH } from "#renderer/workbench/shell/state/shell-state.ts"
import type { WorkspaceTab } from "#renderer/workbench/tabs/workspace-tab.ts"

const ICONS: Record<Panel, { name: IconName; color?: string }> = {
  files: { name: "folder" },
  documents: { name: "files" },
  browser: { name: "browser" },
  knowledge: { name: "library" },
  question: { name: "question" },
  writing: { name: "word", color: "var(--qv-kind-word)" },
  latex: { name: "latex", color: "var(--qv-kind-latex)" },
  review: { name: "glasses" }
}

export const WorkspaceTabIcon = (props: { module: Panel }) => (
  <Icon name={ICONS[props.module].name} style={{ color: ICONS[props.module].color }} />
)

export function DocumentTabIcon(props: { tab: WorkspaceTab }) {
  return (
    <Switch fallback={<WorkspaceTabIcon module={props.tab.module} />}>
      <Match when={props.tab.manuscriptReview}>
        <Icon name="file-check" />
      </Match>
      <Match when={props.tab.module === "writing" && props.tab.targetID}>
        <LambrekDocumentIcon type={props.tab.docType} />
      </Match>
    </Switch>
  )
}

export const PRODUCT_LABELS = {
  writing: "quorvel.product.lambrek",
  latex: "quorvel.module.latex",
  review: "quorvel.product.orrinford"
} as const

export function tabLabel(t: Translator["t"], tab: WorkspaceTab) {
  const title = tab.title || t(PRODUCT_LABELS[tab.module])
  return tab.manuscriptReview ? `${t("quorvel.latex.reviewEntry")} · ${title}` : title
}

/** The question panel also shows the profiles of scholars. */
export const isScholarPanel = (panel: Panel | null, scholarPath: string) =>
  panel === "question" && scholarPath.startsWith(SCHOLAR_PATH)

export function usePanelLabel() {
  const { state } = useShell()
  const { t } = useLanguage()
  return (panel: Panel) =>
    t(isScholarPanel(panel, state.scholarPath) ? "quorvel.scholar.profiles" : `quorvel.module.${panel}`)
}
