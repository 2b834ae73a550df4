// Language servers and formatters, which check and format a file after the agent has changed it.

import { Schema } from "effect"

const text = Schema.String

/** A language server for one root. The root is relative to the open directory. */
export const LspStatus = Schema.Struct({
  id: text,
  name: text,
  root: text,
  status: Schema.Literals(["connected", "error"])
}).annotate({ identifier: "LSPStatus" })
export type LspStatus = typeof LspStatus.Type

/** `enabled` says whether the formatter applies to the open directory. */
export const FormatterStatus = Schema.Struct({
  name: text,
  extensions: Schema.Array(text),
  enabled: Schema.Boolean
}).annotate({ identifier: "FormatterStatus" })
export type FormatterStatus = typeof FormatterStatus.Type
