import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/workbench/tool/texts/en.ts"

export default {
  "quorvel.sessionTool.shown": "共 {{total}} 項，顯示前 {{shown}} 項：",
  "quorvel.sessionTool.scholars": "學者查詢結果",
  "quorvel.sessionTool.openScholar": "檢視學者主頁：{{name}}",
  "quorvel.sessionTool.showScholar": "在右側檢視主頁 →",
  "quorvel.sessionTool.openTalk": "在右側檢視本次結果",
  "quorvel.sessionTool.images": "產生的圖片",
  "quorvel.sessionTool.openImage": "開啟原圖",
  "quorvel.sessionTool.imageFailed": "圖片暫時無法載入，可開啟原圖檢視；不要因此重複產生圖片。",
  "quorvel.sessionTool.notAdded": "未加入",
  "quorvel.slides.outline": "大綱草稿",
  "quorvel.slides.text": "逐頁文案草稿",
  "quorvel.slides.cover": "封面草稿",
  "quorvel.slides.noCover": "封面預覽暫不可用",
  "quorvel.slides.picture": "配圖：{{prompt}}",
  "quorvel.slides.truncated": "部分內容過長，已在這裡縮略。可在原Lambrek對話檢視完整草稿。",
  "quorvel.tools.group": "{{title}} · {{count}} 次",
  "quorvel.tools.groupSingle": "{{title}}",
  "quorvel.tools.groupRunning": "{{title}} · {{count}} 次，進行中…",
  "quorvel.tools.groupRunningSingle": "{{title}} · 進行中…",
  "quorvel.tools.groupFailed": "{{title}} · {{count}} 次，{{failed}} 次失敗",
  "quorvel.tools.groupFailedSingle": "{{title}} · 失敗",
  "quorvel.review.applied": "{{count}} 批修改建議已生效",
  "quorvel.review.appliedSingle": "修改建議已生效",
  "quorvel.review.submissions": "已提交 {{count}} 批修改建議",
  "quorvel.review.submissionsSingle": "已提交修改建議",
  "quorvel.review.submissionsRunning": "正在提交 {{count}} 批修改建議…",
  "quorvel.review.submissionsRunningSingle": "正在提交修改建議…",
  "quorvel.review.submissionsFailed": "{{count}} 批修改建議中有 {{failed}} 批未能提交",
  "quorvel.review.submissionsFailedSingle": "修改建議未能提交"
} satisfies Translation<typeof en>
