// What the scripts for the research browser are asked, and what they answer.

import type { VerificationReading } from "#common/bridge/browser.ts"

export type Direction = "up" | "down" | "left" | "right"

export interface ReadingAsked {
  /** An element with which to begin, or where the last reading has ended. */
  from?: string | undefined
  /** The highest number that any element has got as its name, so that none names two. */
  count: number
  /** Reads the same part as the last time, and tells only what is new. */
  isAgain?: boolean
}

export interface PageReading {
  url: string
  title: string
  /** Of its content, such as "application/pdf". */
  type: string
  lines: string[]
  /** The lines are only those that are new. */
  isNews: boolean
  /** So many of the earlier lines are no longer there. */
  goneCount: number
  /** Something was left out that was scrolled away upwards. */
  isCutAbove: boolean
  /** By which to read on, when there is more. */
  rest?: string | undefined
  count: number
}

export interface AcademicHints {
  /** As the page tells it to search engines: "title", "authors", "journal", "doi" … */
  paper?: Record<string, string | string[]>
  files: { label: string; url: string }[]
  verification: VerificationReading
}

/** Why nothing was done. */
export interface Fault {
  fault: "gone" | "disabled" | "hidden" | "covered" | "file" | "no field" | "no select" | "no option"
  /** What lies over the element. */
  by?: string
  options?: string[]
}

export interface Filled {
  /** What stands in the field now. */
  value: string
  isTaken: boolean
  /** The Enter key was pressed. */
  isSubmitted: boolean
}

/** The page or the application that an action works on, as it is now. Smart approval judges by it. */
export interface ApprovalSurface {
  kind: "browser" | "computer"
  /** Another text when anything has changed that matters to the action. */
  identity: string
  title: string
  text: string
  target?: SurfaceTarget | undefined
  dialogs?: string | undefined
  /** The target's form asks for a password or a file. */
  sensitiveForm?: boolean
  risky?: boolean
  /** A data address. */
  image?: string
}

export interface SurfaceTarget {
  label: string
  role: string
  type?: string | undefined
  href?: string | undefined
  search: boolean
}
