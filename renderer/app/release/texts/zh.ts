/*
 * Holds the Chinese texts for the keys that the English file defines. English is imported as a
 * type only, so loading this doesn't load the other language. Some strings, such as 检查更新 and
 * 退出并更新, are also how the tests in `release.test.tsx` find the buttons, so both have to change
 * together.
 */
import type en from "#renderer/app/release/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

/**
 * `{{version}}` has to stay as it is in a translation, or the number of the version would be
 * missing from the sentence.
 */
export default {
  "quorvel.update.install": "退出并更新",
  "quorvel.update.nextLaunch": "也可以稍后再说，退出时会自动安装",
  "quorvel.update.check": "检查更新",
  "quorvel.update.version": "Quorvel {{version}}",
  "quorvel.update.notes": "更新内容",
  "quorvel.update.disabled": "这个版本不会自动更新",
  "quorvel.update.checking": "正在检查更新…",
  "quorvel.update.upToDate": "已是最新版本",
  "quorvel.update.available": "Quorvel {{version}} 已发布",
  "quorvel.update.downloading": "正在下载更新…",
  "quorvel.update.ready": "更新已下载，可以安装",
  "settings.general.row.releaseNotes.title": "更新说明",
  "settings.general.row.releaseNotes.description": "有新版本时显示更新内容",
  "quorvel.licences.title": "开源许可",
  "quorvel.licences.description": "Quorvel 使用的软件、字体与图标",
  "quorvel.licences.show": "查看",
  "quorvel.licences.hide": "收起",
  "quorvel.licences.failed": "无法读取许可文本。",
  "help.tabs.toast.ariaLabel": "标签页介绍",
  "help.tabs.toast.dismiss": "不再显示",
  "help.tabs.date": "本版新功能",
  "help.tabs.title": "对话现在以标签页打开",
  "help.tabs.description": "同时进行多个对话，在窗口顶部随时切换。",
  "help.tabs.introduction": "一边修改论文，一边让助手在另一个标签页里查文献。",
  "help.tabs.sessions": "每个对话都有自己的标签页。图标表示所属项目；助手工作时图标会转动，需要你查看时会出现圆点。",
  "help.tabs.organize": "拖动标签页可以调整顺序，双击可以重命名对话。",
  "help.tabs.persistence": "重启后，标签页和未发送的文字都还在。关闭标签页不会删除对话。",
  "help.tabs.worktrees": "不同项目、不同工作区的标签页可以并排打开。把指针停在标签页上，就能看到它所在的文件夹。"
} satisfies Translation<typeof en>
