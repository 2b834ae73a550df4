/*
 * Gives the traditional Chinese debug bar text, type-checked against the English one.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "./en.ts"

export default { "debugBar.na": "無" } satisfies Translation<typeof en>
