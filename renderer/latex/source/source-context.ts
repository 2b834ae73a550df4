import { untrack } from "solid-js"
import { createFreshness } from "#renderer/kit/freshness.ts"
import type { LatexTabProps } from "#renderer/latex/source/props.ts"
import { createLatexStore } from "#renderer/latex/source/source-state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** Shared by all parts of a tab's controller. */
export type TabContext = ReturnType<typeof createTabContext>

export function createTabContext(props: LatexTabProps) {
  const { t } = useLanguage()
  const account = () => JSON.stringify([props.accountID, props.backend])
  /** False once the tab has closed or the account has changed. Late answers are then ignored. */
  const isCurrent = createFreshness({ account }).capture()
  return { ...createLatexStore(untrack(() => props.place?.mode)), t, props, isCurrent }
}
