// What the caller of an import provides.

export interface ImportContext {
  abort: AbortSignal
  /** Throws to decline. */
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
