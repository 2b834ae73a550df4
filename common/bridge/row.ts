// The rows that the tables of the bridge are made of.

export interface Request<Call = unknown> {
  channel: string
  /** Whether the bridge sends the page's storage token before the arguments. */
  scoped: boolean
  /** A token that has expired is told as the result "account-changed". Otherwise the call is rejected. */
  tellsExpiry?: boolean
  /** Never set: it carries the type. */
  call?: Call
}

export const request = <Call>(channel: string): Request<Call> & { scoped: false } => ({ channel, scoped: false })
export const scoped = <Call>(channel: string): Request<Call> & { scoped: true } => ({ channel, scoped: true })
/** Scoped, for an operation that answers a `DesktopResult`. */
export const forAccount = <Call>(channel: string): Request<Call> & { scoped: true } => ({
  channel,
  scoped: true,
  tellsExpiry: true
})
export const event = <Value>(channel: string): { channel: string; value?: Value } => ({ channel })
