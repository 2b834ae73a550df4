import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "./en.ts"

export default {
  "app.name.desktop": "Quorvel",
  "sidebar.menu.toggle": "顯示或隱藏選單",
  "command.sidebar.toggle": "顯示或隱藏側邊欄"
} satisfies Translation<typeof en>
