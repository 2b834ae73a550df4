// A console server manages organisations and their settings. The agent server can be signed in to one.

import { Schema } from "effect"

const text = Schema.String

export const ConsoleState = Schema.Struct({
  /** The organisation in use. */
  orgName: Schema.optionalKey(text),
  /** The providers that the organisation's settings define. */
  consoleManagedProviders: Schema.Array(text)
}).annotate({ identifier: "ConsoleState" })
export type ConsoleState = typeof ConsoleState.Type

export const ConsoleOrg = Schema.Struct({
  accountID: text,
  email: text,
  /** The address of the console server. */
  url: text,
  orgID: text,
  name: text,
  active: Schema.Boolean
}).annotate({ identifier: "ConsoleOrg" })
export type ConsoleOrg = typeof ConsoleOrg.Type

export const ConsoleSwitch = Schema.Struct({ accountID: text, orgID: text }).annotate({ identifier: "ConsoleSwitch" })
export type ConsoleSwitch = typeof ConsoleSwitch.Type
