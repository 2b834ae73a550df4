// The programs that look at a file after the agent has written it.

import { Schema } from "effect"

const text = Schema.String

/** One language server for one root, which is given relative to the open folder. */
export const LspStatus = Schema.Struct({
  id: text,
  name: text,
  root: text,
  status: Schema.Literals(["connected", "error"])
}).annotate({ identifier: "LSPStatus" })
export type LspStatus = typeof LspStatus.Type

/** `enabled` tells whether the formatter applies to the open folder. */
export const FormatterStatus = Schema.Struct({
  name: text,
  extensions: Schema.Array(text),
  enabled: Schema.Boolean
}).annotate({ identifier: "FormatterStatus" })
export type FormatterStatus = typeof FormatterStatus.Type
