// What the main process runs inside the pages of the web products. Each other file of this folder is one such script:
// its default export is called with values that went through JSON. What several of them share lies in subfolders.
// A script must bear being run again in the same document.

import type { SidebarLabels } from "#common/bridge/tabs.ts"

export interface InjectedScripts {
  /** Whether a knowledge page is fit to be shown. It is also tidied for that. */
  "knowledge-ready": (source: KnowledgeSource) => boolean
}

/** The `.css` files beside the scripts. */
export type StyleSheet = "expo" | "manager" | "review"

export type Injected<Name extends keyof InjectedScripts> = InjectedScripts[Name]
export type KnowledgeSource = "expo" | "journal"
export type ColorMode = "light" | "dark"
/** "inactive" when the page shows another document, and "legacy" when only a reload brings this one up to date. */
export type WritingRefresh = "inactive" | "canvas" | "legacy" | "collaborative"
