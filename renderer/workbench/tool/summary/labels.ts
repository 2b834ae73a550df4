// The labels for fields and states in the services' answers.

import type { Label, Labels } from "#renderer/workbench/tool/label.ts"

/**
 * The keys decide what the user sees: `fieldsOf` in generic.ts skips a field that has no entry
 * here, so adding one makes that field appear in each summary built there. The order of the rows
 * comes from the answer, not from this table. `satisfies` checks the entries but keeps the exact
 * keys, which lets latex.ts take `status`, `reason` and `count` out as labels that surely exist.
 * Each label holds English, Simplified and Traditional Chinese, in this order.
 */
export const FIELD_LABELS = {
  success: ["Successful", "执行成功", "執行成功"],
  name: ["Name", "名称", "名稱"],
  title: ["Title", "标题", "標題"],
  description: ["Description", "说明", "說明"],
  status: ["Status", "状态", "狀態"],
  state: ["Status", "状态", "狀態"],
  progress: ["Progress", "进度", "進度"],
  message: ["Message", "说明", "說明"],
  detail: ["Detail", "说明", "說明"],
  reason: ["Reason", "原因", "原因"],
  error: ["Error", "错误", "錯誤"],
  error_message: ["Error", "错误", "錯誤"],
  type: ["Type", "类型", "類型"],
  kind: ["Type", "类型", "類型"],
  format: ["Format", "格式", "格式"],
  engine: ["Engine", "编译引擎", "編譯引擎"],
  main_file: ["Main file", "主文件", "主檔案"],
  language: ["Language", "语言", "語言"],
  model: ["Model", "模型", "模型"],
  version: ["Version", "版本", "版本"],
  size: ["Size", "大小", "大小"],
  count: ["Count", "数量", "數量"],
  total: ["Total", "总数", "總數"],
  page: ["Page", "页码", "頁碼"],
  pages: ["Pages", "页数", "頁數"],
  path: ["Path", "路径", "路徑"],
  old_path: ["Old path", "原路径", "原路徑"],
  filename: ["File", "文件名", "檔名"],
  file_name: ["File", "文件名", "檔名"],
  destination: ["Saved to", "保存到", "儲存到"],
  imported: ["Imported", "已导入", "已匯入"],
  created_at: ["Created", "创建时间", "建立時間"],
  create_time: ["Created", "创建时间", "建立時間"],
  updated_at: ["Updated", "更新时间", "更新時間"],
  update_time: ["Updated", "更新时间", "更新時間"],
  balance: ["Balance", "余额", "餘額"],
  coins: ["Coins", "金币", "金幣"],
  spendable_coins: ["Spendable coins", "可用Varnet币", "可用Varnet幣"],
  charged_coins: ["Coins charged", "本次实扣Varnet币", "本次實扣Varnet幣"],
  landed_actions: ["Edits saved to document", "已写入文稿", "已寫入文稿"],
  unlanded_actions: ["Edits to verify", "待核对编辑", "待核對的編輯"],
  pending_actions: ["Edits awaiting approval", "等待审核的修改", "等待審核的修改"],
  quota: ["Quota", "额度", "額度"],
  used: ["Used", "已用", "已用"],
  remaining: ["Remaining", "剩余", "剩餘"],
  score: ["Score", "评分", "評分"],
  note: ["Note", "笔记", "筆記"],
  content: ["Content", "内容", "內容"],
  text: ["Content", "内容", "內容"],
  summary: ["Summary", "摘要", "摘要"],
  author: ["Author", "作者", "作者"],
  year: ["Year", "年份", "年份"],
  journal: ["Journal", "期刊", "期刊"],
  doi: ["DOI", "DOI", "DOI"],
  deadline: ["Deadline", "截止日期", "截止日期"],
  region: ["Region", "地区", "地區"],
  funder: ["Funder", "资助机构", "補助機構"],
  institution: ["Institution", "机构", "機構"],
  fresh_year: ["Latest data year", "最新数据年份", "最新資料年份"],
  group_by: ["Grouping", "统计维度", "統計維度"],
  applied_filters: ["Applied filters", "实际筛选条件", "實際篩選條件"],
  coverage_notice: ["Coverage notice", "数据覆盖说明", "資料涵蓋說明"],
  target_language: ["Target language", "目标语言", "目標語言"],
  query: ["Query", "检索词", "檢索詞"]
} satisfies Labels

/**
 * These three are shared by several states below, so that synonyms such as `complete` and
 * `success` read the same.
 */
const DONE: Label = ["Completed", "已完成", "已完成"]
const FAILED: Label = ["Failed", "失败", "失敗"]
const RUNNING: Label = ["In progress", "进行中", "進行中"]

/**
 * Keys must be lower case, because `formatText` in value.ts lowers the text before the lookup:
 * "Queued" finds `queued`. A state without an entry isn't lost; it is shown in the service's own
 * words, shortened.
 */
export const STATUS_LABELS: Labels = {
  pending: ["Waiting", "等待中", "等待中"],
  queued: ["Queued", "排队中", "排隊中"],
  submitted: ["Submitted", "已提交", "已提交"],
  compiling: ["Compiling", "正在编译", "正在編譯"],
  cancelled: ["Cancelled", "已取消", "已取消"],
  interrupted: ["Interrupted", "已中断", "已中斷"],
  timeout: ["Timed out", "已超时", "已逾時"],
  partial: ["Partly completed", "部分完成", "部分完成"],
  running: RUNNING,
  processing: RUNNING,
  complete: DONE,
  completed: DONE,
  success: DONE,
  failed: FAILED,
  error: FAILED
}

/**
 * Stands as the status of a refused call in latex.ts, where the reason follows in a row of its
 * own.
 */
export const INCOMPLETE: Label = ["Incomplete", "操作未完成", "操作未完成"]

/**
 * Used as the note, below the facts, by both the generic and the LaTeX summary when the answer has
 * a truthy `truncated`.
 */
export const TRUNCATED: Label = [
  "Results truncated; narrow the scope or read in sections.",
  "结果已裁剪，请缩小范围或分段读取。",
  "結果已截短，請縮小範圍或分段讀取。"
]
