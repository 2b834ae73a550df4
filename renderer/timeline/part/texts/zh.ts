import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/timeline/part/texts/en.ts"

export default {
  "ui.messagePart.compaction": "此前对话的摘要",
  "ui.messagePart.snapshot.saving": "正在先保存文件夹的当前状态，以便之后撤回。资料较多时需要一些时间。",
  "ui.messagePart.snapshot.failed": "未能保存文件夹的状态，这一步对文件的修改无法撤回。",
  "ui.messagePart.snapshot.unsaved":
    "这一步对 {{names}} 的修改无法撤回：文件太大、无法读取、正在写入、只在云端，或磁盘空间不足，所以没有备份。",
  "ui.messagePart.waitsFor": "有一条命令正在运行，可能会用到这个文件，等它结束后再修改：{{command}}",
  "ui.message.copyResponse": "复制回答",
  "ui.message.interrupted": "已中断",
  "ui.message.duration.seconds": "{{count}} 秒",
  "ui.message.duration.minutesSeconds": "{{minutes}} 分 {{seconds}} 秒"
} satisfies Translation<typeof en>
