import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "./en.ts"

export default {
  "quorvel.sessionTool.shown": "共 {{total}} 项，显示前 {{shown}} 项：",
  "quorvel.tools.group": "{{title}} · {{count}} 次",
  "quorvel.tools.groupSingle": "{{title}}",
  "quorvel.tools.groupRunning": "{{title}} · {{count}} 次，进行中…",
  "quorvel.tools.groupRunningSingle": "{{title}} · 进行中…",
  "quorvel.tools.groupFailed": "{{title}} · {{count}} 次，{{failed}} 次失败",
  "quorvel.tools.groupFailedSingle": "{{title}} · 失败",
  "quorvel.review.submissions": "已提交 {{count}} 批修改建议",
  "quorvel.review.submissionsSingle": "已提交修改建议",
  "quorvel.review.submissionsRunning": "正在提交 {{count}} 批修改建议…",
  "quorvel.review.submissionsRunningSingle": "正在提交修改建议…",
  "quorvel.review.submissionsFailed": "{{count}} 批修改建议中有 {{failed}} 批未能提交",
  "quorvel.review.submissionsFailedSingle": "修改建议未能提交"
} satisfies Translation<typeof en>
