// What travels with the data of an event.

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

/** A durable event as the database and other servers keep it. */
export interface SerializedEvent {
  readonly id: string
  readonly aggregateID: string
  readonly seq: number
  /** Tells the version too. */
  readonly type: string
  readonly data: unknown
}
