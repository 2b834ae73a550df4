import type { NativeTextKey } from "#common/native/bundle.ts"
import chinese from "#common/native/zh.ts"
import { nativeT } from "#desktop/shell/native-text.ts"

/** Patterns that match the messages of `say`, with their values. */
const SPOKEN = Object.entries(chinese)
  .filter(([key]) => key.startsWith("desktop.local."))
  .map(([key, text]) => [key as NativeTextKey, patternOf(text)] as const)

/** Translates a message of the local services to the user's language. Returns all other texts unchanged. */
export function translateLocal(said: string) {
  for (const [key, pattern] of SPOKEN) {
    const match = pattern.exec(said)
    if (match) return nativeT(key, match.groups)
  }
  return said
}

function patternOf(text: string) {
  const literal = text.replace(/[$()*+.?[\\\]^|]/g, "\\$&")
  return new RegExp(`^${literal.replace(/{{(\w+)}}/g, "(?<$1>.+)")}$`)
}
