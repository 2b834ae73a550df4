import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/terminal/texts/en.ts"

export default {
  "command.category.terminal": "终端",
  "command.terminal.new": "新建终端",
  "command.terminal.toggle": "显示或隐藏终端",
  "command.terminal.next": "下一个终端",
  "command.terminal.previous": "上一个终端",
  "terminal.title": "终端",
  "terminal.title.numbered": "终端 {{number}}",
  "terminal.name": "终端名称",
  "terminal.input": "终端输入",
  "terminal.loading": "正在打开终端…",
  "terminal.close": "关闭终端",
  "terminal.hide": "隐藏终端",
  "terminal.startFailed": "无法打开终端。{{reason}}",
  "terminal.renameFailed": "无法重命名终端。{{reason}}",
  "terminal.textLost": "终端未连接，刚才的输入没有发送。",
  "terminal.reconnecting": "正在重新连接，此时的输入不会发送。",
  "terminal.reconnecting.refused": "{{reason}}正在重新连接，此时的输入不会发送。",
  "terminal.fileElsewhere": "这个文件在“{{computer}}”上，无法在这台电脑打开。",
  "terminal.gone": "这个终端已结束。",
  "terminal.connectTicket.csrfError": "服务器不允许此页面连接。",
  "terminal.connectTicket.statusError": "服务器返回状态 {{status}}。"
} satisfies Translation<typeof en>
