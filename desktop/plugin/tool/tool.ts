// The types of a tool and of what it gets for a call.

import type * as z from "zod/mini"
import type { JsonRecord } from "#common/json.ts"
import type { QuestionInfo } from "#common/records/question.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"

export interface Tool<Shape extends z.core.$ZodShape = z.core.$ZodShape> {
  /** Also explains the arguments, because their schema has no descriptions. */
  description: string
  args: Shape
  /**
   * Returns the permission request for a call. Throws if the call would fail anyway. A tool without this function is
   * harmless, or asks the user itself.
   */
  ask?(args: Arguments<Shape>, scope: ToolScope): Ask | Promise<Ask>
  /** Whether the call may save a file in the project. Without this function, it never does. */
  savesFile?(args: Arguments<Shape>): boolean
  /** Runs the call. The result is sent to the model as JSON, unless it is a `PlainOutput`. */
  call(args: Arguments<Shape>, scope: ToolScope): Promise<unknown>
}

type Arguments<Shape extends z.core.$ZodShape> = z.output<z.ZodMiniObject<Shape>>

/** A permission request with a single pattern, by which smart approval recognizes the call. */
interface Ask {
  permission: "quorvel" | "quorvel_write" | "quorvel_browser"
  pattern: string
  metadata?: JsonRecord
  /** Whether to send the request even if the user's rules allow the call. */
  evenIfAllowed?: boolean
}

export interface ToolScope {
  client: QuorvelClient
  context: ToolContext
  /** A new UUID for each call. */
  requestID: string
  /** Options for every request: the account at the beginning of the call, and a signal that aborts with the call. */
  options: { userID: string; signal: AbortSignal }
  /** Adds metadata that is shown with the call immediately, and kept after its end. */
  publish(metadata: JsonRecord): void
}

/** The part of the agent server's tool context that these tools use. */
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
  /**
   * Asks for all permissions that a built-in tool needs to read these absolute paths. A folder stands for all that lies
   * below it, except for files with keys.
   */
  askToReadFiles(paths: readonly string[]): Promise<unknown>
  askToEditFile(path: string): Promise<unknown>
  /** Updates what is shown while the call runs. */
  metadata(update: { metadata: JsonRecord }): Promise<unknown>
  /** Asks the user, and returns the chosen labels for each question. */
  question(request: { questions: QuestionInfo[] }): Promise<readonly (readonly string[])[]>
}

const SHOWN_STEPS = 20

/** Text that the model gets unchanged instead of as JSON, and an image as a data URL. */
export class PlainOutput {
  readonly output: string
  readonly image: string | undefined
  constructor(output: string, image?: string) {
    this.output = output
    this.image = image
  }
}

/** Checks the user's rules, and asks the user if necessary. Rejects if the call is refused. */
export const requestPermission = (
  { ask }: ToolContext,
  { permission, pattern, metadata = {}, evenIfAllowed = false }: Ask
) => ask({ permission, patterns: [pattern], always: [pattern], metadata, evenIfAllowed })

export const tool = <Shape extends z.core.$ZodShape>(row: Tool<Shape>) => row

export const askToRead = (pattern: string, metadata: JsonRecord = {}): Ask => ({
  permission: "quorvel",
  pattern,
  metadata
})

export const askToWrite = (pattern: string, metadata: JsonRecord): Ask => ({
  permission: "quorvel_write",
  pattern,
  metadata
})

/** Returns a function that adds a step to the progress of a running call. Only the newest steps are shown. */
export function createStepReporter({ context }: ToolScope) {
  const steps: string[] = []
  return (step: string) => {
    steps.push(step)
    void context.metadata({ metadata: { quorvel_progress: { steps: steps.slice(-SHOWN_STEPS) } } })
  }
}
