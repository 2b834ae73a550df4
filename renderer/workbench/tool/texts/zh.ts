import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/workbench/tool/texts/en.ts"

export default {
  "quorvel.sessionTool.shown": "共 {{total}} 项，显示前 {{shown}} 项：",
  "quorvel.sessionTool.scholars": "学者查询结果",
  "quorvel.sessionTool.openScholar": "查看学者主页：{{name}}",
  "quorvel.sessionTool.showScholar": "在右侧查看主页 →",
  "quorvel.sessionTool.openTalk": "在右侧查看本次结果",
  "quorvel.sessionTool.images": "生成的图片",
  "quorvel.sessionTool.openImage": "打开原图",
  "quorvel.sessionTool.imageFailed": "图片暂时无法加载，可打开原图查看；不要因此重复生图。",
  "quorvel.sessionTool.notAdded": "未加入",
  "quorvel.slides.outline": "大纲草稿",
  "quorvel.slides.text": "逐页文案草稿",
  "quorvel.slides.cover": "封面草稿",
  "quorvel.slides.noCover": "封面预览暂不可用",
  "quorvel.slides.picture": "配图：{{prompt}}",
  "quorvel.slides.truncated": "部分内容过长，已在这里缩略。可在原Lambrek会话查看完整草稿。",
  "quorvel.tools.group": "{{title}} · {{count}} 次",
  "quorvel.tools.groupSingle": "{{title}}",
  "quorvel.tools.groupRunning": "{{title}} · {{count}} 次，进行中…",
  "quorvel.tools.groupRunningSingle": "{{title}} · 进行中…",
  "quorvel.tools.groupFailed": "{{title}} · {{count}} 次，{{failed}} 次失败",
  "quorvel.tools.groupFailedSingle": "{{title}} · 失败",
  "quorvel.review.applied": "{{count}} 批修改建议已生效",
  "quorvel.review.appliedSingle": "修改建议已生效",
  "quorvel.review.submissions": "已提交 {{count}} 批修改建议",
  "quorvel.review.submissionsSingle": "已提交修改建议",
  "quorvel.review.submissionsRunning": "正在提交 {{count}} 批修改建议…",
  "quorvel.review.submissionsRunningSingle": "正在提交修改建议…",
  "quorvel.review.submissionsFailed": "{{count}} 批修改建议中有 {{failed}} 批未能提交",
  "quorvel.review.submissionsFailedSingle": "修改建议未能提交"
} satisfies Translation<typeof en>
