import type { SaveDialogOptions } from "electron"

/** On Linux, the dialog may else replace an existing file without a question. */
export const askToReplace = { properties: ["showOverwriteConfirmation"] } satisfies SaveDialogOptions
