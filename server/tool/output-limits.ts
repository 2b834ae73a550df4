// How much of a tool's output goes to the model.

export interface Limits {
  readonly maxLines: number
  /** Counted in UTF-8. */
  readonly maxBytes: number
}

/** Fills in the defaults for the setting `tool_output`. */
export const limitsFrom = (
  settings: { readonly max_lines?: number | undefined; readonly max_bytes?: number | undefined } = {}
): Limits => ({ maxLines: settings.max_lines ?? 2000, maxBytes: settings.max_bytes ?? 50 * 1024 })

export const fits = (text: string, { maxLines, maxBytes }: Limits) =>
  Buffer.byteLength(text) <= maxBytes && text.split("\n").length <= maxLines
