import type { Translator } from "#renderer/kit/language/texts.ts"
import type { WorkspaceTab } from "#renderer/workbench/tabs/workspace-tab.ts"

export const PRODUCT_LABELS = {
  writing: "quorvel.product.lambrek",
  latex: "quorvel.module.latex",
  review: "quorvel.product.orrinford"
} as const

export function tabLabel(t: Translator["t"], tab: WorkspaceTab) {
  const title = tab.title || t(PRODUCT_LABELS[tab.module])
  return tab.manuscriptReview ? `${t("quorvel.latex.reviewEntry")} · ${title}` : title
}
