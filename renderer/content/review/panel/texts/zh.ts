/*
 * Supplies the Simplified Chinese texts under the keys of the English ones. The English module is
 * imported for its type alone, so loading this language does not load the English texts with it.
 */
import type en from "#renderer/content/review/panel/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

/**
 * The satisfies clause at the end checks this object against the English one, while the export
 * keeps its own inferred type. A key that is renamed there has to be renamed here too.
 */
export default {
  "ui.sessionReviewV2.previousFile": "上一个文件",
  "ui.sessionReviewV2.nextFile": "下一个文件",
  "ui.sessionReviewV2.expandMode": "未更改的行",
  "ui.sessionReviewV2.showAllLines": "显示全部行",
  "ui.sessionReviewV2.hideNonDiffLines": "只看更改",
  "ui.sessionReviewV2.diffView": "对比方式",
  "ui.sessionReviewV2.unifiedDiff": "单栏对比",
  "ui.sessionReviewV2.splitDiff": "并排对比",
  "ui.sessionReviewV2.filterFiles": "筛选文件",
  "ui.sessionReviewV2.noMatch": "没有匹配的文件",
  "ui.sessionReviewV2.toggleSidebar": "显示或隐藏文件列表",
  "ui.sessionReviewV2.empty.changes.title": "还没有更改",
  "ui.sessionReviewV2.empty.changes.description": "文件有更改后，可以在这里逐行查看和批注。",
  "ui.sessionReviewV2.empty.noGit.title": "要保留文件的各个版本吗？",
  "ui.sessionReviewV2.empty.noGit.description":
    "保存第一个版本后，这里会显示此后的全部更改。以后可以让助手保存新版本，或找回旧版本。文件保持原样，版本只存在这台电脑上（用 Git 保存，不含超过 100 MB 的文件）。",
  "ui.sessionReviewV2.empty.noGit.action": "保存第一个版本",
  "ui.sessionReviewV2.empty.noGit.actionLoading": "正在保存…",
  "ui.sessionReviewV2.empty.turn.title": "助手还没有更改文件",
  "ui.sessionReviewV2.empty.unrecorded.title": "没有记录助手最近的更改",
  "ui.sessionReviewV2.empty.unrecorded.description": "文件可能有改动，但当时没有保存文件夹的快照，无法在这里对比。"
} satisfies Translation<typeof en>
