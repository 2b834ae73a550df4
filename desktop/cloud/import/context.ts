// The functions and options that an import gets from its caller.

export interface ImportContext {
  abort: AbortSignal
  /** Asks for confirmation. It throws if the user declines. */
  ask?(request: ImportAsk): Promise<unknown>
  metadata?(update: { metadata: { quorvel_progress: { steps: string[] } } }): unknown
}

export interface ImportAsk {
  permission: "quorvel_write"
  patterns: string[]
  always: string[]
  metadata: { source: string; destination: string; files: string[]; note: string }
}

export async function reportProgress(context: ImportContext, step: string) {
  await context.metadata?.({ metadata: { quorvel_progress: { steps: [step] } } })
}
