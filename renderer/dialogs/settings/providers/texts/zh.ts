/*
 * Holds the Simplified Chinese texts for the keys of the English file, which is imported as a type
 * only and so adds nothing at run time.
 */
import type en from "#renderer/dialogs/settings/providers/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

/**
 * Chinese has the single plural category "other", so one model and five models use the same text
 * and there is no "one" key. Placeholders such as {{provider}} must keep their exact spelling.
 */
export default {
  "settings.providers.section.connected": "已连接",
  "settings.providers.connected.empty": "还没有连接服务商",
  "settings.providers.restarts": "更改会中断进行中的回答，并关闭已打开的终端；只改名称则不会。",
  "settings.providers.models.other": "{{count}} 个模型",
  "settings.providers.source.account": "随账号提供",
  "settings.providers.source.custom": "自定义",
  "settings.providers.source.api": "已保存密钥或登录",
  "settings.providers.source.env": "来自环境变量",
  "settings.providers.source.config": "来自配置文件",
  "settings.providers.source.builtIn": "内置",
  "settings.providers.connect": "连接",
  "settings.providers.reconnect": "重新连接",
  "settings.providers.disconnect": "断开连接",
  "settings.providers.disconnect.title": "断开这个服务商？",
  "settings.providers.disconnect.description": "已保存的密钥或登录信息会被删除，对话记录会保留。",
  "settings.providers.remove": "移除",
  "settings.providers.remove.title": "移除这个服务商？",
  "settings.providers.remove.description": "它的接口地址、密钥和模型列表会被删除，对话记录会保留。",
  "settings.providers.toast.disconnected": "已断开 {{provider}}",
  "settings.providers.toast.remains": "已删除保存的信息，但 {{provider}} 仍通过环境变量或配置文件保持连接。"
} satisfies Translation<typeof en>
