// The functions and options that an import gets from its caller.

/** Takes the part that is done, from 0 to 1. */
export type Report = (fraction: number) => void

export interface ImportContext {
  abort: AbortSignal
  /** Asks for confirmation. It throws if the user declines. */
  ask?(request: ImportAsk): Promise<unknown>
  /** Only called with the local services, because a cloud doesn't tell how far it is. */
  onProgress?: Report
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
