import type en from "#renderer/app/titlebar/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "app.name.desktop": "Quorvel",
  "sidebar.menu.toggle": "显示或隐藏菜单",
  "command.sidebar.toggle": "显示或隐藏侧边栏"
} satisfies Translation<typeof en>
