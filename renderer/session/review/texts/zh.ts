/*
 * Gives the review's texts in simplified Chinese, under the same keys as the English table. The
 * English table is imported as a type only, so it serves the check at the end and isn't loaded
 * along with this one.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/review/texts/en.ts"

/**
 * `{{reason}}` stays as it is in `loadFailed` and `fileFailed`, because it is a placeholder and
 * not a word to translate. `satisfies` compares the table with the English one but keeps the
 * table's own type, where an annotation would replace it.
 */
export default {
  "session.review.mode": "查看范围",
  "session.review.mode.git": "未提交的更改",
  "session.review.mode.branch": "本分支的更改",
  "session.review.mode.turn": "助手最近的更改",
  "session.review.loadingChanges": "正在加载更改…",
  "session.review.loadFailed": "无法加载更改：{{reason}}",
  "session.review.fileFailed": "无法加载完整文件：{{reason}}",
  "session.review.partial": "文件后来又有更改，或无法完整读取，只显示更改附近的行。",
  "session.review.firstVersion.message": "第一个版本",
  "session.review.firstVersion.noGit": "这台电脑上还没有 Git，请安装后再试。",
  "session.review.firstVersion.notOneProject": "这个文件夹里不止一个项目，请打开论文所在的文件夹后再试。",
  "session.review.firstVersion.notWritable": "无法写入这个文件夹。",
  "session.review.firstVersion.diskFull": "磁盘已满，请腾出空间后再试。",
  "session.review.firstVersion.ownerUnsure":
    "这个文件夹属于其他用户，或在 U 盘、网络驱动器上，Git 不会使用它。请把它复制到本机磁盘，再打开复制后的文件夹。",
  "session.review.firstVersion.damaged": "这里已经有 Git 仓库，但它已损坏或无法读取。",
  "session.review.openFile": "打开文件",
  "session.review.status.added": "新增",
  "session.review.status.deleted": "已删除",
  "session.review.status.modified": "已修改",
  "session.review.noLines": "无法逐行对比",
  "session.review.noLines.binary": "这不是纯文本文件，或者文件太大。",
  "session.review.noLines.large": "这个文件的更改太多，无法显示。",
  "session.review.noLines.same": "文件是空的，或只有权限变了。"
} satisfies Translation<typeof en>
