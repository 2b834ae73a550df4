/** Escapes a text so that a regular expression matches it as it stands. */
export const escapePattern = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&")
