/*
 * Provides the Simplified Chinese texts for links; `satisfies` checks them against the English
 * ones, which are imported only as a type.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/layout/links/texts/en.ts"

export default {
  "deepLink.title": "打开这个文件夹？",
  "deepLink.description": "一个链接请求把它作为项目打开。打开时会加载其中的配置并运行插件，请只打开你信任的文件夹。",
  "deepLink.open": "打开文件夹",
  "deepLink.refused": "未打开链接：它必须以完整路径指向这台电脑上的文件夹。",
  "deepLink.otherServer": "未打开链接：这个窗口连接的是另一台电脑。"
} satisfies Translation<typeof en>
