// Builds the rows of the bridge's tables.

export interface Request<Call = unknown> {
  channel: string
  /** Whether the bridge sends the page's storage token before the arguments. */
  scoped: boolean
  /** With an expired token, the call returns the failure "account-changed" instead of being rejected. */
  returnsExpiry?: boolean
  /** Never set. It only carries the type. */
  call?: Call
}

export const request = <Call>(channel: string): Request<Call> & { scoped: false } => ({ channel, scoped: false })
export const scoped = <Call>(channel: string): Request<Call> & { scoped: true } => ({ channel, scoped: true })
/** A scoped request for an operation that returns a `DesktopResult`. */
export const forAccount = <Call>(channel: string): Request<Call> & { scoped: true } => ({
  channel,
  scoped: true,
  returnsExpiry: true
})
export const event = <Value>(channel: string): { channel: string; value?: Value } => ({ channel })
