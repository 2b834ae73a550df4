// The types of the scripts that the main process runs inside the pages of the web products and the research browser.
// Each other file in this folder is such a script. Its default export is called with JSON values, possibly several
// times in the same document. Shared code is in the subfolders.

import type { VerificationReading } from "#common/bridge/browser.ts"
import type { SidebarLabels } from "#common/bridge/tabs.ts"
import type {
  AcademicHints,
  ApprovalSurface,
  Direction,
  Fault,
  Filled,
  PageReading,
  ReadingOptions
} from "#desktop/workbench/injected/research/contract.ts"

export interface InjectedScripts {
  /** Prepares a knowledge page, and returns whether it can be shown. */
  "knowledge-ready": (source: KnowledgeSource) => boolean
  /** Makes the close button of the exhibition leave the page. */
  "knowledge-close": () => void
  /** Adds a notice to a roundtable's page: further questions belong into the conversation with the agent. */
  "roundtable-notice": () => void
  /** Shows a roundtable that the agent is running, and removes it when the roundtable has ended. */
  "scholar-preview": (preview: ScholarPreview) => void

  /** Updates a document. Runs in the page's main world, because it uses the page's collaboration code. */
  "writing-refresh": (documentID: string, onlyCanvas: boolean) => WritingRefresh
  "writing-sidebar": (labels: SidebarLabels) => void
  /** Sets the colours. Runs in the page's main world, where the product's theme code listens. */
  "writing-theme": (mode: ColorMode) => void

  /** Reads a page of the research browser. Returns undefined if the element to begin with no longer exists. */
  "research-read": (options: ReadingOptions) => (PageReading & { hints: AcademicHints }) | undefined
  /** Waits until the page has stopped changing, up to a time limit. */
  "research-quiet": () => Promise<void>
  "research-detail": (ref: string) => object | undefined
  /** Scrolls to an element, and returns a point where it can be clicked. */
  "research-point": (ref: string) => { x: number; y: number } | Fault
  "research-fill": (ref: string, text: string) => Filled | Fault
  "research-select": (ref: string, option: string) => Filled | Fault
  "research-scroll": (direction: Direction, ref?: string) => { moved: boolean; percent?: number } | Fault
  "research-verification": () => VerificationReading
  /** Returns undefined if the element doesn't exist or is not visible. */
  "approval-surface": (ref?: string) => ApprovalSurface | undefined
}

/** The `.css` files beside the scripts. */
export type StyleSheet = "expo" | "manager" | "review" | "scholar" | "writing" | "writing-tab" | "writing-view"

export type Injected<Name extends keyof InjectedScripts> = InjectedScripts[Name]
export type KnowledgeSource = "expo" | "journal"
export type ColorMode = "light" | "dark"
/** "inactive" if the page shows another document, and "legacy" if only a reload can update this one. */
export type WritingRefresh = "inactive" | "canvas" | "legacy" | "collaborative"

/** The state of a roundtable, with texts and lists limited to what a page can show. */
export interface ScholarPreview {
  conversation_id: string
  run_id?: string
  status: "pending" | "running" | "completed" | "failed" | "interrupted"
  topic: string
  answer: string
  interjections: { message_id: string; text: string; before_turn: number }[]
  speakers: { turn: number; name: string; content: string; live: boolean }[]
}
