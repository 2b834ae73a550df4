/*
 * Gives the Chinese debug bar text, type-checked against the English one.
 */
import type en from "#renderer/app/debug/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default { "debugBar.na": "无" } satisfies Translation<typeof en>
