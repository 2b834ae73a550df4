import type en from "#renderer/app/titlebar/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "app.name.desktop": "Quorvel",
  "sidebar.menu.toggle": "顯示或隱藏選單",
  "command.sidebar.toggle": "顯示或隱藏側邊欄"
} satisfies Translation<typeof en>
