// The titles of the product tools. Tools without an entry get the timeline's generic card.

import type { OperationsKind } from "#renderer/workbench/tool/call.ts"
import type { Label, Labels } from "#renderer/workbench/tool/label.ts"
import { CAPABILITY_LABELS } from "#renderer/workbench/tool/title/capabilities.ts"

export const TOOL_LABELS: Labels = {
  quorvel_scholar_chat: ["Scholar avatar chat", "学者分身问答", "學者分身問答"],
  quorvel_scholar_roundtable: ["Scholar roundtable", "学者圆桌", "學者圓桌"],
  quorvel_review_upload: ["Upload manuscript to Orrinford", "上传论文到Orrinford", "上傳論文到Orrinford"],
  quorvel_review_upload_progress: ["Check manuscript parsing", "查询论文解析进度", "查詢論文解析進度"],
  quorvel_browser: ["Use research browser", "操作研究浏览器", "操作研究瀏覽器"],
  quorvel_writing_image: ["Upload writing image", "上传Lambrek图片", "上傳Lambrek圖片"],
  quorvel_writing_import: ["Import local files to Lambrek", "导入本地文件到Lambrek", "匯入本機檔案到Lambrek"],
  quorvel_latex_import: ["Import local LaTeX project", "导入本地 LaTeX 项目", "匯入本機 LaTeX 專案"],
  quorvel_ecosystem: ["Browse Quorvel capabilities", "查看Quorvel能力目录", "查看Quorvel能力目錄"],
  quorvel_action: ["Use Quorvel capability", "调用Quorvel能力", "呼叫Quorvel能力"],
  quorvel_latex_create: CAPABILITY_LABELS["latex.create"],
  quorvel_latex_current: ["Read current LaTeX document", "读取当前 LaTeX 文稿", "讀取目前的 LaTeX 文稿"],
  quorvel_latex_tools: ["Browse LaTeX editing tools", "查看 LaTeX 编辑工具", "查看 LaTeX 編輯工具"],
  quorvel_latex_edit: ["Edit LaTeX", "编辑 LaTeX", "編輯 LaTeX"],
  quorvel_lambrek_current: ["Read current Lambrek document", "读取Lambrek当前文稿", "讀取Lambrek目前的文稿"],
  quorvel_lambrek_create: ["Create Lambrek document", "在Lambrek新建文稿", "在Lambrek新增文稿"],
  quorvel_writing_agent: ["Lambrek agent", "Lambrek Agent", "Lambrek Agent"],
  quorvel_ppt_read: ["Read presentation", "读取演示文稿", "讀取簡報"],
  quorvel_ppt_edit: ["Edit presentation", "编辑演示文稿", "編輯簡報"],
  quorvel_review: ["Orrinford paper review", "Orrinford论文审查", "Orrinford論文審查"],
  quorvel_export: ["Export to local file", "导出到本地", "匯出到本機"],
  quorvel_knowledge: ["List knowledge bases", "查看知识库列表", "查看知識庫清單"],
  quorvel_files: ["List account files", "查看文件库", "查看檔案庫"],
  quorvel_content: ["Read file contents", "读取文件正文", "讀取檔案內文"],
  quorvel_search: ["Search knowledge bases", "检索知识库", "檢索知識庫"],
  quorvel_papers: ["Search academic papers", "检索学术论文", "檢索學術論文"],
  quorvel_news_search: ["Search news", "搜索新闻", "搜尋新聞"],
  quorvel_usage: ["Check account quota", "查询账号额度", "查詢帳號額度"],
  quorvel_upload: ["Upload files to Quorvel", "上传文件到Quorvel", "上傳檔案到Quorvel"],
  quorvel_upload_progress: ["Check parsing progress", "查询解析进度", "查詢解析進度"],
  quorvel_knowledge_upload: ["Add files to the library", "把资料加入知识库", "把資料加入知識庫"],
  quorvel_documents: ["Browse knowledge base files", "浏览知识库文件", "瀏覽知識庫檔案"],
  quorvel_download: ["Download Quorvel file", "下载Quorvel文件", "下載Quorvel檔案"],
  quorvel_public_download: ["Download public library PDF", "下载基础库 PDF", "下載基礎庫 PDF"],
  quorvel_read_spreadsheet: ["Read spreadsheet", "读取表格", "讀取試算表"],
  quorvel_find_text: ["Locate text", "定位文本关键词", "定位文字關鍵字"],
  quorvel_materials: ["Find templates and materials", "查找模板与素材", "尋找範本與素材"],
  quorvel_read_pdf: ["Read local PDF", "本地读取 PDF", "在本機讀取 PDF"],
  // These tools were removed, but older conversations still contain their calls.
  quorvel_word_current: ["Read current Lambrek document", "读取Lambrek当前文稿", "讀取Lambrek目前的文稿"],
  quorvel_word_create: ["Create Lambrek document", "在Lambrek新建文稿", "在Lambrek新增文稿"],
  quorvel_word_tools: ["Browse document editing tools", "查看文稿编辑工具", "查看文稿編輯工具"],
  quorvel_word_edit: ["Edit Lambrek document", "编辑Lambrek文稿", "編輯Lambrek文稿"]
}

/** The labels that differ without a cloud, because the files stay on this computer. */
export const LOCAL_TOOL_LABELS: Labels = {
  quorvel_knowledge_upload: ["Add documents to the library", "把资料加入知识库", "把資料加入知識庫"]
}

export const BROWSER_ACTION_LABELS: Labels = {
  open: ["Open research page", "打开研究网页", "開啟研究網頁"],
  snapshot: ["Read research page", "读取研究网页", "讀取研究網頁"],
  inspect: ["Inspect page visually", "结合截图检查网页", "搭配截圖檢查網頁"],
  wait_verification: ["Wait for your verification", "等待你完成网页验证", "等待你完成網頁驗證"],
  click: ["Click page element", "点击网页元素", "點擊網頁元素"],
  fill: ["Fill page field", "填写网页输入框", "填寫網頁輸入欄"],
  select: ["Select page option", "选择网页选项", "選擇網頁選項"],
  scroll: ["Scroll page", "滚动网页", "捲動網頁"],
  screenshot: ["Capture page", "截取网页画面", "擷取網頁畫面"],
  download: ["Download document", "下载文献文件", "下載文獻檔案"]
}

export const LATEX_KIND_LABELS: Record<OperationsKind, Label> = {
  search: ["Search LaTeX", "搜索 LaTeX", "搜尋 LaTeX"],
  read: ["Read LaTeX", "读取 LaTeX", "讀取 LaTeX"],
  withdrawal: ["Withdraw suggestions", "撤回建议", "撤回建議"],
  proposal: ["Propose changes", "提交修改建议", "提交修改建議"],
  other: ["LaTeX operation", "LaTeX 操作", "LaTeX 操作"]
}
