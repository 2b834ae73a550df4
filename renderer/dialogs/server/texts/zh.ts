import type en from "#renderer/dialogs/server/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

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
  "dialog.server.notEncrypted": "这个连接没有加密",
  "dialog.server.notEncrypted.advice":
    "网络上的其他人能读到密码和所有内容。更安全的做法是先运行 {{command}}，再添加 {{address}}。",
  "dialog.server.menu.edit": "编辑",
  "dialog.server.menu.default": "设为默认",
  "dialog.server.menu.defaultRemove": "取消默认",
  "dialog.server.menu.delete": "删除",
  "dialog.server.edit.taken": "列表中已有使用此地址的服务器。",
  "dialog.server.delete.title": "删除这个服务器？",
  "dialog.server.delete.description": "它的标签页会关闭，新对话中尚未发送的内容会丢失。服务器上的对话和文件不受影响。",
  "dialog.server.delete.action": "删除服务器",
  "server.row.noUsername": "未设置用户名",
  "server.health.success": "可以连接",
  "server.health.critical": "无法连接",
  "server.health.neutral": "正在检查",
  "settings.section.server": "服务器"
} satisfies Translation<typeof en>
