// The parameters and results of the scripts for the research browser.

import type { VerificationReading } from "#common/bridge/browser.ts"

export type Direction = "up" | "down" | "left" | "right"

export interface ReadingOptions {
  /** The ref of the element to begin with, or the one with which the last reading ended. */
  from?: string | undefined
  /** The highest ref number in use, so that new refs are unique. */
  count: number
  /** Reads the same part of the page as before, and returns only new lines. */
  onlyChanges?: boolean
}

export interface PageReading {
  url: string
  title: string
  /** The media type, such as "application/pdf". */
  type: string
  lines: string[]
  /** Whether `lines` contains only the lines that are new since the last reading. */
  hasOnlyChanges: boolean
  /** The number of lines of the last reading that no longer exist. */
  removedCount: number
  /** Whether content far above the viewport was left out. */
  isCutAbove: boolean
  /** The ref with which to continue reading. Undefined at the end of the page. */
  rest?: string | undefined
  count: number
}

export interface AcademicHints {
  /** Bibliographic metadata: "title", "authors", "journal", "doi" … */
  paper?: Record<string, string | string[]>
  files: { label: string; url: string }[]
  verification: VerificationReading
}

/** The reason why an action was not executed. */
export interface Fault {
  fault: "gone" | "disabled" | "hidden" | "covered" | "file" | "no field" | "no select" | "no option"
  /** The element that covers the target. */
  by?: string
  options?: string[]
}

export interface Filled {
  /** The current value of the field. */
  value: string
  isTaken: boolean
  /** Whether the Enter key was pressed. */
  isSubmitted: boolean
}

/** The current state of the page or application on which an action will work. Smart approval decides by it. */
export interface ApprovalSurface {
  kind: "browser" | "computer"
  /** Changes whenever something changes that is relevant for the action. */
  identity: string
  title: string
  text: string
  target?: SurfaceTarget | undefined
  dialogs?: string | undefined
  /** Whether the target's form has a password or file field. */
  sensitiveForm?: boolean
  risky?: boolean
  /** A data URL. */
  image?: string
}

export interface SurfaceTarget {
  label: string
  role: string
  type?: string | undefined
  href?: string | undefined
  search: boolean
}
