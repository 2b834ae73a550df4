import { translateSaid } from "#common/native/said.ts"
import { nativeT } from "#desktop/shell/native-text.ts"

/** Translates a message of the local services to the user's language. Returns all other texts unchanged. */
export const translateLocal = (said: string) => translateSaid(said, nativeT)
