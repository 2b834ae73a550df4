import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "./en.ts"

export default {
  "command.server.switch": "切换服务器",
  "dialog.server.list.title": "服务器",
  "dialog.server.add.title": "添加服务器",
  "dialog.server.edit.title": "编辑服务器",
  "dialog.server.add.url": "地址",
  "dialog.server.add.placeholder": "http://localhost:4096",
  "dialog.server.add.name": "名称",
  "dialog.server.add.namePlaceholder": "选填，如“实验室工作站”",
  "dialog.server.add.username": "用户名",
  "dialog.server.add.usernamePlaceholder": "默认为 kestrune",
  "dialog.server.add.password": "密码",
  "dialog.server.add.passwordPlaceholder": "没有可留空",
  "dialog.server.add.button": "添加服务器",
  "dialog.server.add.checking": "正在连接…",
  "dialog.server.add.error": "无法连接服务器，请检查地址、用户名和密码。",
  "dialog.server.preview.found": "已找到服务器",
  "dialog.server.preview.missing": "此地址没有响应",
  "dialog.server.menu.edit": "编辑",
  "dialog.server.menu.default": "设为默认",
  "dialog.server.menu.defaultRemove": "取消默认",
  "dialog.server.menu.delete": "删除",
  "server.row.noUsername": "未设置用户名",
  "server.health.success": "可以连接",
  "server.health.critical": "无法连接",
  "server.health.neutral": "正在检查",
  "settings.section.server": "服务器"
} satisfies Translation<typeof en>
