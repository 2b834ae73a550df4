import { untrack } from "solid-js"
import { createFreshness } from "#renderer/kit/freshness.ts"
import type { LatexTabProps } from "#renderer/latex/source/props.ts"
import { createLatexStore } from "#renderer/latex/source/source-state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** What all parts of one tab's controller work on. */
export type TabContext = ReturnType<typeof createTabContext>

export function createTabContext(props: LatexTabProps) {
  const { t } = useLanguage()
  const account = () => JSON.stringify([props.accountID, props.backend])
  /** False once the tab has ended or the account is another: no answer counts any more. */
  const isCurrent = createFreshness({ account }).hold()
  return { ...createLatexStore(untrack(() => props.place?.mode)), t, props, isCurrent }
}
