import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { BasicTool } from "#renderer/timeline/tool/basic.tsx"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"

/** The server puts this call in the place of one that names no tool or has broken arguments. */
export function InvalidTool(props: ToolRendererProps) {
  const { t } = useI18n()
  return <BasicTool status={props.status} hideDetails trigger={{ title: t("quorvel.sessionTool.invalid") }} />
}
