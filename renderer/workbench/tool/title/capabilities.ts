// The titles of the capabilities that the agent calls by name.

import type { Capability, CapabilityName } from "#common/cloud/capabilities.ts"
import type { Label, Labels } from "#renderer/workbench/tool/label.ts"

export const CAPABILITY_LABELS: Record<CapabilityName, Label> = {
  "account.coin_history": ["Read coin history", "查询Varnet币记录", "查詢Varnet幣紀錄"],
  "latex.projects": ["List LaTeX projects", "查看 LaTeX 项目列表", "查看 LaTeX 專案清單"],
  "latex.project": ["Read LaTeX project", "查看 LaTeX 项目", "查看 LaTeX 專案"],
  "latex.create": ["Create LaTeX project", "新建 LaTeX 项目", "新增 LaTeX 專案"],
  "latex.project_rename": ["Rename LaTeX project", "重命名 LaTeX 项目", "重新命名 LaTeX 專案"],
  "latex.set_main": ["Set main file", "设置主文件", "設定主檔案"],
  "latex.files": ["List LaTeX files", "查看 LaTeX 文件列表", "查看 LaTeX 檔案清單"],
  "latex.read": ["Read LaTeX file", "读取 LaTeX 文件", "讀取 LaTeX 檔案"],
  "latex.create_file": ["Create LaTeX file", "新建 LaTeX 文件", "新增 LaTeX 檔案"],
  "latex.write": ["Rewrite LaTeX file", "改写 LaTeX 文件", "改寫 LaTeX 檔案"],
  "latex.rename_file": ["Rename LaTeX file", "重命名 LaTeX 文件", "重新命名 LaTeX 檔案"],
  "latex.delete_file": ["Delete LaTeX file", "删除 LaTeX 文件", "刪除 LaTeX 檔案"],
  "latex.trash": ["List deleted files", "查看回收站", "查看垃圾桶"],
  "latex.restore_file": ["Restore LaTeX file", "恢复 LaTeX 文件", "還原 LaTeX 檔案"],
  "latex.image_import": ["Import image to LaTeX", "导入图片到 LaTeX 项目", "匯入圖片到 LaTeX 專案"],
  "latex.compile": ["Compile LaTeX", "编译 LaTeX", "編譯 LaTeX"],
  "latex.status": ["Check compilation", "查询编译状态", "查詢編譯狀態"],
  "latex.log": ["Read compile log", "读取编译日志", "讀取編譯記錄"],
  "latex.pending": ["List pending suggestions", "查看待审建议", "查看待審建議"],
  "latex.accept": ["Accept suggestions", "接受修改建议", "接受修改建議"],
  "latex.reject": ["Reject suggestions", "拒绝修改建议", "拒絕修改建議"],
  "latex.pdf": ["Export PDF", "导出 PDF", "匯出 PDF"],
  "latex.download": ["Export LaTeX sources", "导出 LaTeX 源码", "匯出 LaTeX 原始碼"],
  "writing.projects": ["List Lambrek projects", "查看Lambrek项目列表", "查看Lambrek專案清單"],
  "writing.project_create": ["Create Lambrek project", "新建Lambrek项目", "新增Lambrek專案"],
  "writing.project_rename": ["Rename Lambrek project", "重命名Lambrek项目", "重新命名Lambrek專案"],
  "writing.documents": ["List Lambrek documents", "查看Lambrek文稿列表", "查看Lambrek文稿清單"],
  "writing.document": ["Read Lambrek document", "读取Lambrek文稿", "讀取Lambrek文稿"],
  "writing.document_create": ["Create Lambrek document", "在Lambrek新建文稿", "在Lambrek新增文稿"],
  "writing.review": ["Review document changes", "审阅文稿修改", "審閱文稿修改"],
  "writing.tasks": ["Check writing tasks", "查询写作任务", "查詢寫作任務"],
  "writing.images": ["List images", "查看图片列表", "查看圖片清單"],
  "writing.image_download": ["Download image", "下载图片", "下載圖片"],
  "writing.image_generate": ["Generate image", "生成图片", "產生圖片"],
  "writing.image_insert": ["Insert image", "插入图片", "插入圖片"],
  "orrinford.coin_history": ["Read Orrinford coin history", "查询Orrinford消费记录", "查詢Orrinford消費紀錄"],
  "orrinford.projects": ["List Orrinford projects", "查看Orrinford项目列表", "查看Orrinford專案清單"],
  "orrinford.history": ["Read review history", "查看审稿记录", "查看審稿紀錄"],
  "orrinford.evaluate": ["Evaluate paper", "评审论文", "評審論文"],
  "orrinford.review_task": ["Check review progress", "查询审稿进度", "查詢審稿進度"],
  "orrinford.references": ["Read reference checks", "查看参考文献核验结果", "查看參考文獻查核結果"],
  "orrinford.language_results": ["Read language checks", "查看语言检查结果", "查看語言檢查結果"],
  "orrinford.literature_results": ["Read literature findings", "查看文献分析结果", "查看文獻分析結果"],
  "orrinford.reviewer_results": ["Read reviewer reports", "查看审稿意见", "查看審稿意見"],
  "orrinford.journal_suggestions": ["Read journal suggestions", "查看期刊推荐", "查看期刊推薦"],
  "orrinford.journal_comparison": ["Compare journals", "对比期刊", "比較期刊"],
  "scholar.profile": ["Read scholar profile", "查看学者资料", "查看學者資料"],
  "scholar.participant": ["Read participant profile", "查看圆桌学者", "查看圓桌學者"],
  "scholar.roundtable_config": ["Read roundtable settings", "查看圆桌设置", "查看圓桌設定"],
  "scholar.interject": ["Speak at the roundtable", "向圆桌插话", "向圓桌插話"],
  "grants.stats": ["Read grant statistics", "统计基金项目", "統計研究計畫"],
  "grants.facets": ["List grant filters", "查看基金筛选项", "查看計畫篩選條件"]
}

export const CAPABILITY_GROUP_LABELS: Labels = {
  account: ["Account", "账号", "帳號"],
  latex: ["LaTeX", "LaTeX", "LaTeX"],
  writing: ["Lambrek writing", "Lambrek写作", "Lambrek寫作"],
  orrinford: ["Orrinford review", "Orrinford审稿", "Orrinford審稿"],
  scholar: ["Scholars", "学者", "學者"],
  grants: ["Grants", "基金项目", "研究計畫"]
}

/** Titles already show whether a call reads or writes, but not that it costs something. */
export const EFFECT_LABELS: Partial<Record<Capability["effect"], Label>> = {
  metered: ["uses coins", "消耗Varnet币", "消耗Varnet幣"]
}
