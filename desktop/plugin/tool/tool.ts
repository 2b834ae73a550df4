// What a row of the table of tools is, and what it works with.

import type * as z from "zod/mini"
import type { JsonRecord } from "#common/json.ts"
import type { QuestionInfo } from "#common/question.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"

export interface Tool<Shape extends z.core.$ZodShape = z.core.$ZodShape> {
  /** Also explains the arguments: their schema carries no descriptions. */
  description: string
  args: Shape
  /** Throws for a call that would be refused anyway. A tool without it is harmless, or asks by itself. */
  ask?(args: Arguments<Shape>, scope: ToolScope): Ask | Promise<Ask>
  /** Whether the call may save a file in the project. A tool without it never does. */
  savesFile?(args: Arguments<Shape>): boolean
  /** The answer goes to the model as JSON, unless it is a `Page`. */
  call(args: Arguments<Shape>, scope: ToolScope): Promise<unknown>
}

type Arguments<Shape extends z.core.$ZodShape> = z.output<z.ZodMiniObject<Shape>>

/** One pattern, by which smart approval knows the call. */
interface Ask {
  permission: "quorvel" | "quorvel_write" | "quorvel_browser"
  pattern: string
  metadata?: JsonRecord
  /** Also where the user's rules allow it. */
  evenIfAllowed?: boolean
}

export interface ToolScope {
  client: QuorvelClient
  context: ToolContext
  /** A UUID, new for each call. */
  requestID: string
  /** For every request: who was signed in when the call began, and the call's end. */
  options: { userID: string; signal: AbortSignal }
  /** Shown with the call at once, and still when it has ended. */
  publish(metadata: JsonRecord): void
}

/** What is used of the agent server's context of a call. */
export interface ToolContext {
  sessionID: string
  directory: string
  abort: AbortSignal
  ask(request: {
    permission: string
    patterns: string[]
    always: string[]
    metadata: JsonRecord
    evenIfAllowed?: boolean
  }): Promise<unknown>
  /** Asks all that a built-in tool would ask before it touches this absolute path. */
  askFile(permission: "read" | "edit", path: string): Promise<unknown>
  /** Asks nothing, and rejects if the user's rules deny it. */
  refuseDenied(permission: "read" | "edit", path: string): Promise<unknown>
  /** Shown while the call runs. */
  metadata(update: { metadata: JsonRecord }): Promise<unknown>
  /** The chosen labels for each question. */
  question(request: { questions: QuestionInfo[] }): Promise<readonly (readonly string[])[]>
}

/** Text that the model reads as it stands, and a picture as a data address. */
export class Page {
  readonly output: string
  readonly image: string | undefined
  constructor(output: string, image?: string) {
    this.output = output
    this.image = image
  }
}

export const tool = <Shape extends z.core.$ZodShape>(row: Tool<Shape>) => row

export const toRead = (pattern: string, metadata: JsonRecord = {}): Ask => ({
  permission: "quorvel",
  pattern,
  metadata
})

export const toWrite = (pattern: string, metadata: JsonRecord): Ask => ({
  permission: "quorvel_write",
  pattern,
  metadata
})
