// What the main process runs inside the pages of the web products and of the research browser. Each other file of this
// folder is one such script: its default export is called with values that went through JSON. What several of them share
// lies in subfolders. A script must bear being run again in the same document.

import type { VerificationReading } from "#common/bridge/browser.ts"
import type { SidebarLabels } from "#common/bridge/tabs.ts"
import type {
  AcademicHints,
  ApprovalSurface,
  Direction,
  Fault,
  Filled,
  PageReading,
  ReadingAsked
} from "#desktop/workbench/injected/research/contract.ts"

export interface InjectedScripts {
  /** Whether a knowledge page is fit to be shown. It is also tidied for that. */
  "knowledge-ready": (source: KnowledgeSource) => boolean
  /** Has the exhibition end itself when the user closes it. */
  "knowledge-close": () => void
  /** Says on a roundtable's page where the questions belong. */
  "roundtable-notice": () => void
  /** Draws a roundtable that the agent runs, and takes the drawing away when it has ended. */
  "scholar-preview": (preview: ScholarPreview) => void

  /** In the page's own world, since it asks the page's collaboration: has it bring a document up to date. */
  "writing-refresh": (documentID: string, onlyCanvas: boolean) => WritingRefresh
  "writing-sidebar": (labels: SidebarLabels) => void
  /** In the page's own world, whose theme code listens. */
  "writing-theme": (mode: ColorMode) => void

  /** What a page of the research browser says. Nothing when the element has gone with which to begin. */
  "research-read": (asked: ReadingAsked) => (PageReading & { hints: AcademicHints }) | undefined
  /** Ends when the page has stopped changing, or goes on doing so. */
  "research-quiet": () => Promise<void>
  "research-detail": (ref: string) => object | undefined
  /** Brings an element into view, and tells where the mouse can reach it. */
  "research-point": (ref: string) => { x: number; y: number } | Fault
  "research-fill": (ref: string, text: string) => Filled | Fault
  "research-select": (ref: string, option: string) => Filled | Fault
  "research-scroll": (direction: Direction, ref?: string) => { moved: boolean; percent?: number } | Fault
  "research-verification": () => VerificationReading
  /** Nothing when the element has gone or can't be seen. */
  "approval-surface": (ref?: string) => ApprovalSurface | undefined
}

/** The `.css` files beside the scripts. */
export type StyleSheet = "expo" | "manager" | "review" | "scholar" | "writing" | "writing-tab" | "writing-view"

export type Injected<Name extends keyof InjectedScripts> = InjectedScripts[Name]
export type KnowledgeSource = "expo" | "journal"
export type ColorMode = "light" | "dark"
/** "inactive" when the page shows another document, and "legacy" when only a reload brings this one up to date. */
export type WritingRefresh = "inactive" | "canvas" | "legacy" | "collaborative"

/** A roundtable as its tool reports it, cut to what a page can show. */
export interface ScholarPreview {
  conversation_id: string
  run_id?: string
  status: "pending" | "running" | "completed" | "failed" | "interrupted"
  topic: string
  answer: string
  interjections: { message_id: string; text: string; before_turn: number }[]
  speakers: { turn: number; name: string; content: string; live: boolean }[]
}
