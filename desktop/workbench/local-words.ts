import type { NativeTextKey } from "#common/native/bundle.ts"
import chinese from "#common/native/zh.ts"
import { nativeT } from "#desktop/shell/native-text.ts"

/** What each text of `say` looks like with its values. */
const SPOKEN = Object.entries(chinese)
  .filter(([key]) => key.startsWith("desktop.local."))
  .map(([key, text]) => [key as NativeTextKey, patternOf(text)] as const)

/** Says in the user's language what `say` has said in Chinese. The words of a cloud stay as they are. */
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
