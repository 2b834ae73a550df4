/*
 * Supplies the Simplified Chinese wording for the folder trust line and dialog, checked against
 * the keys of the English texts. The English import is type only, so it isn't loaded along with
 * this object.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/trust/texts/en.ts"

/**
 * `satisfies` checks the object without replacing its own type. Keep `{{folder}}` spelled as it is
 * when rewording the title, because the dialog passes the value under that name.
 */
export default {
  "trust.runs": "这个文件夹带有会运行程序的设置，尚未启用",
  "trust.asks": "这个文件夹带有需要你同意的设置，尚未启用",
  "trust.view": "查看",
  "trust.agree": "信任",
  "trust.sending": "正在启用…",
  "trust.failed": "未能启用这个文件夹的设置",
  "trust.dialog.title": "“{{folder}}”的设置会做什么",
  "trust.dialog.description":
    "在你信任这个文件夹之前，这些都不会发生，对话和读写文件不受影响。如果文件夹来自别人，请先确认你认识对方。这些程序改动后会再次询问你，它们用到的其他文件改动后则不会。",
  "trust.dialog.stopsWork": "现在信任会中断进行中的回答，并关闭已打开的终端。",
  "trust.dialog.later": "暂不启用",
  "trust.dialog.agree": "信任文件夹",
  "trust.kind.plugin": "运行插件，它们能在这台电脑上做你能做的任何事",
  "trust.kind.tool": "让助手使用这个文件夹自带的程序",
  "trust.kind.package": "下载并安装软件包",
  "trust.kind.mcp": "启动或连接外部工具（MCP 服务器）",
  "trust.kind.lsp": "运行检查代码的程序（语言服务器）",
  "trust.kind.formatter": "助手修改文件后，运行整理格式的程序",
  "trust.kind.provider": "更改模型服务，对话和密钥可能发往别的地址",
  "trust.kind.model": "换用别的模型，对话会发给提供这些模型的服务",
  "trust.kind.request": "要求模型服务做别的事，例如使用别人的工具",
  "trust.kind.shell": "改用别的程序来运行助手的命令",
  "trust.kind.share": "把对话发布到网上",
  "trust.kind.permission": "让助手不再询问你，直接做这些事",
  "trust.kind.undo": "不再保留文件的旧内容，助手的修改将无法撤回",
  "trust.kind.variable": "读取环境变量，其中可能有密钥",
  "trust.kind.file": "读取这些文件，内容可能发往别处",
  "trust.kind.command": "你使用这个文件夹的命令时，运行程序",
  "trust.kind.address": "从这些网址取来内容交给助手",
  "trust.kind.git": "查看或保存改动和版本时，运行程序或从网上取内容",
  "trust.kind.other": "改变助手的工作方式"
} satisfies Translation<typeof en>
