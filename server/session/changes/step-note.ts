// What is stored while tools work, so that their changes can be recovered if the server dies.

import type { AssistantMessage } from "#common/records/message.ts"
import type { GrowingVersion } from "#server/project/git/storage/growing.ts"
import type { SavedMeanwhile } from "#server/project/snapshot/capture/read-contents.ts"
import { Hash } from "#server/runtime/hash.ts"
import type { Key } from "#server/runtime/storage/key.ts"

export type Answer = Pick<AssistantMessage, "id" | "sessionID" | "parentID">

export interface Note {
  readonly server: string
  readonly answer: Answer
  /** The snapshot before the changes. */
  readonly hash: string
  /** The files that were growing at that time. Missing in notes of earlier versions. */
  readonly growing?: readonly (readonly [string, GrowingVersion])[]
  /** Missing in notes of earlier versions. */
  readonly savedMeanwhile?: SavedMeanwhile
  readonly began: number
  /** Files that changed after this time weren't changed by the tool. */
  readonly until: number
  /** If false, the server died before the tool ended, which may have changed more. */
  readonly hasEnded: boolean
  /** Marks the tool's programs, which may outlive the server. Missing in notes of earlier versions. */
  readonly programsID?: string
  readonly callID?: string | undefined
  /** The folder was closed while the programs went on. The server may still run. */
  readonly isClosed?: boolean
}

/** The notes of an open folder. */
export const notesKeyOf = (directory: string): Key => ["writing", Hash.fast(directory)]
