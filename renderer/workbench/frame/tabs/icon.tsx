import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import type { Panel } from "#renderer/workbench/shell/modules.ts"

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
