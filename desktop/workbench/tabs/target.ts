// Converts between addresses of web products and the documents or projects that they show.

import type { NativeTab, TabLabels, WorkspaceModule } from "#common/bridge/tabs.ts"
import { optionalText, recordOf, textOf } from "#common/json.ts"
import type { ProductURLs } from "#common/product.ts"
import { lambrekDocumentID } from "#desktop/workbench/writing-page/address.ts"

export type NativeModule = Exclude<WorkspaceModule, "latex">

export interface TabTarget {
  module: NativeModule
  targetID: string | undefined
}

/** A validated tab from the app's page. */
export interface CheckedTab extends TabTarget {
  id: string
  title: string | undefined
}

const MAX_LABEL_LENGTH = 100
const PRODUCTS = { writing: "lambrek", review: "orrinford" } as const

/**
 * Also used for tab ids. Without dots, slashes and other special characters, an id can't change
 * the structure of the path that `addressOf` builds from it.
 */
export const isTargetID = (value: unknown): value is string => typeof value === "string" && /^[\w-]{1,128}$/.test(value)

export function parseTab(tab: NativeTab): CheckedTab {
  const { id, module, targetID, title } = recordOf(tab)
  if (!isTargetID(id) || (module !== "writing" && module !== "review")) throw new Error("Invalid workspace tab")
  // An empty or missing target is accepted and becomes undefined, which opens the product without
  // a document or project. Any other text that doesn't fit the pattern rejects the whole tab.
  if (targetID && !isTargetID(targetID)) throw new Error("Invalid workspace target")
  return { id, module, targetID: isTargetID(targetID) ? targetID : undefined, title: optionalText(title) }
}

export function parseLabels(labels: TabLabels): TabLabels {
  const { title, expand, collapse, back, tools, inputFailed } = recordOf(labels)
  // An empty label passes, and so does one with exactly 100 characters, but one with 101 makes
  // `parseLabels` throw.
  const isLabel = (value: unknown): value is string => typeof value === "string" && value.length <= MAX_LABEL_LENGTH
  if (!isLabel(title) || !isLabel(expand) || !isLabel(collapse) || !isLabel(back))
    throw new Error("Invalid workspace labels")
  return { title, expand, collapse, back, tools: textOf(tools), inputFailed: textOf(inputFailed) }
}

/**
 * For the target `d1`, a writing address gets `embed=1` and `doc=d1` and keeps its other
 * parameters. In a review address, `/project/d1` replaces the whole path. Without a target, the
 * review address keeps its configured path.
 */
export function addressOf(urls: ProductURLs, { module, targetID }: TabTarget) {
  const url = new URL(urls[PRODUCTS[module]])
  if (module === "writing") {
    url.searchParams.set("embed", "1")
    if (targetID) url.searchParams.set("doc", targetID)
  } else if (targetID) url.pathname = `/project/${targetID}`
  return url.href
}

/** False for the sign-in page, to which a product can redirect. */
export const isProductPage = (urls: ProductURLs, module: NativeModule, address: string) =>
  URL.parse(address)?.origin === new URL(urls[PRODUCTS[module]]).origin

export function targetOf(urls: ProductURLs, module: NativeModule, address: string) {
  if (!isProductPage(urls, module, address)) return undefined
  if (module === "writing") return lambrekDocumentID(address, urls.lambrek, true)
  // The address is known to be valid here, because `isProductPage` is false for one that can't be
  // parsed. `/project/p1/settings` gives `p1`, and `/project` gives undefined.
  return /^\/project\/([\w-]+)/.exec(new URL(address).pathname)?.[1]
}
