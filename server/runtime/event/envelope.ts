// The types of published and stored events.

interface EventLocation {
  readonly directory: string
  readonly workspaceID?: string
  readonly project?: { readonly id: string; readonly directory: string }
}

export interface PublishedEvent<Data = unknown> {
  readonly id: string
  readonly type: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: EventLocation
  readonly data: Data
}

/** A durable event as it is stored and sent to other servers. */
export interface SerializedEvent {
  readonly id: string
  readonly aggregateID: string
  readonly seq: number
  /** Includes the version. */
  readonly type: string
  readonly data: unknown
}
