// Schemas of identifiers. Separate from identifier.ts, which the pages use without loading Effect.

import { Schema } from "effect"
import { prefixes } from "#common/identifier.ts"

export const SessionID = Schema.String.annotate({ identifier: "SessionID" })
export const MessageID = Schema.String.annotate({ identifier: "MessageID" })
export const PartID = Schema.String.annotate({ identifier: "PartID" })
export const PermissionID = Schema.String.check(Schema.isStartingWith(prefixes.permission))
export const PtyID = Schema.String.check(Schema.isStartingWith(prefixes.pty))
export const QuestionID = Schema.String.check(Schema.isStartingWith(prefixes.question))
