import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "./en.ts"

export default { "debugBar.na": "无" } satisfies Translation<typeof en>
