import { translateMessage } from "#common/native/message-text.ts"
import { nativeT } from "#desktop/shell/native-text.ts"

/** Translates a message of the local services to the user's language. Returns all other texts unchanged. */
export const translateLocalMessage = (message: string) => translateMessage(message, nativeT)
