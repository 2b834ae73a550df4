/*
 * Gives the Traditional Chinese explanations of compile failures, under the same keys as the
 * English and Simplified ones. Only types are imported, so the module stands alone at run time. It
 * has its own vocabulary and is not a conversion of the Simplified characters: a package is 套件
 * instead of 宏包, a command 指令 instead of 命令, and a project 專案 instead of 项目.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/latex/failure/advice/texts/en.ts"

/**
 * Some words change their meaning between the two Chinese files, so a change must not be copied
 * over character by character. In the advice on a misplaced &, a table row is 列 and a column 欄
 * here, while the Simplified text calls a row 行 and a column 列; copied unchanged, the sentence
 * would speak of the wrong direction. Likewise 文件 is the document here, and a file is 檔案. Menu
 * names stand in 「」 instead of curly quotation marks. The satisfies clause checks the object but
 * keeps its own type for the export.
 */
export default {
  "quorvel.diagnosis.engine.title": "文件需要 XeLaTeX",
  "quorvel.diagnosis.engine.detail": "用到的套件或範本無法在目前的引擎下執行。",
  "quorvel.diagnosis.engine.steps": "在「編譯選項」中將編譯引擎改為 XeLaTeX。\n重新編譯。",
  "quorvel.diagnosis.program.title": "文件不能執行程式",
  "quorvel.diagnosis.program.detail": "minted 等套件要借助其他程式。文件可能來自別人，所以在這裡不能執行任何程式。",
  "quorvel.diagnosis.program.steps":
    "程式碼改用 listings 套件排版，將 minted 環境換成 lstlisting。\n圖形先在別處產生，再作為 PDF 插入。\n如果要保留 minted，請先在能執行它的電腦上以 finalizecache 選項編譯，上傳產生的 _minted 資料夾，再將選項改為 frozencache。",
  "quorvel.diagnosis.package.title": "缺少套件或文件類別",
  "quorvel.diagnosis.package.detail": "專案和 TeX 中都沒有這個檔案。",
  "quorvel.diagnosis.package.steps":
    "檢查 \\usepackage 或 \\documentclass 中的名稱。\n如果是範本附帶的檔案，請上傳到主檔案所在的資料夾。\n否則請用 TeX 的套件管理程式安裝。",
  "quorvel.diagnosis.font.title": "找不到字型",
  "quorvel.diagnosis.font.detail": "編譯用的電腦上沒有文件或範本指定的字型。",
  "quorvel.diagnosis.font.steps":
    "安裝這個字型，或將字型檔上傳到專案中，並以檔名指定。\n中文文件也可以改用 TeX 內建的字型：\\documentclass[fontset=fandol]{ctexart}。",
  "quorvel.diagnosis.image.title": "無法讀取圖片",
  "quorvel.diagnosis.image.detail": "圖片不存在，或引擎不支援它的格式。",
  "quorvel.diagnosis.image.steps": "確認圖片已上傳，路徑和大小寫都一致。\n將其他格式轉換為 PDF、PNG 或 JPEG。",
  "quorvel.diagnosis.file.title": "找不到引入的檔案",
  "quorvel.diagnosis.file.detail": "專案中沒有這個檔案，它可能改了名稱或換了位置。",
  "quorvel.diagnosis.file.steps":
    "核對 \\input 或 \\include 中的路徑和大小寫，路徑從主檔案所在的資料夾寫起。\n如果缺少這個檔案，請上傳到專案中。",
  "quorvel.diagnosis.math.title": "數學符號不在公式中",
  "quorvel.diagnosis.math.detail": "內文中出現了 _、^ 等數學符號，或公式沒有結束。",
  "quorvel.diagnosis.math.steps": "用一對 $ 括住公式，中間不要有空行。\n內文中的底線寫成 \\_。",
  "quorvel.diagnosis.environment.title": "環境或參數沒有結束",
  "quorvel.diagnosis.environment.detail": "\\begin 沒有對應的 \\end，或參數沒有收尾。",
  "quorvel.diagnosis.environment.steps":
    "檢查每個 \\begin 是否都有同名的 \\end。\n先結束內層的環境和大括號，再結束外層的。",
  "quorvel.diagnosis.undefinedEnvironment.title": "環境未定義",
  "quorvel.diagnosis.undefinedEnvironment.detail": "環境名稱拼寫有誤，或沒有載入提供它的套件。",
  "quorvel.diagnosis.undefinedEnvironment.steps":
    "檢查環境名稱的拼寫。\n在導言區載入所需套件，如 align 需要 amsmath；定理環境用 \\newtheorem 宣告。",
  "quorvel.diagnosis.duplicate.title": "指令重複定義",
  "quorvel.diagnosis.duplicate.detail": "範本或某個套件已經定義了同名指令。",
  "quorvel.diagnosis.duplicate.steps":
    "為你的指令換個名稱，或用 \\renewcommand 覆寫原有定義。\n如果是兩個套件衝突，請移除其中一個。",
  "quorvel.diagnosis.preamble.title": "指令只能用在導言區",
  "quorvel.diagnosis.preamble.detail": "\\usepackage 等指令不能寫在 \\begin{document} 之後。",
  "quorvel.diagnosis.preamble.steps":
    "將它移到主檔案的 \\begin{document} 之前。\n刪除子檔案中的 \\documentclass 和 \\begin{document}。",
  "quorvel.diagnosis.unicode.title": "有字元無法排版",
  "quorvel.diagnosis.unicode.detail": "目前的引擎不支援某個字元，或檔案不是 UTF-8 編碼。",
  "quorvel.diagnosis.unicode.steps":
    "排版中文請改用 XeLaTeX，並載入 ctex。\n否則請取代這個字元，留意誤打的全形標點。\n將檔案儲存為 UTF-8 編碼。",
  "quorvel.diagnosis.alignment.title": "& 的位置不對",
  "quorvel.diagnosis.alignment.detail": "& 出現在表格之外，或某一列的欄數過多。",
  "quorvel.diagnosis.alignment.steps": "內文和參考文獻中的 & 寫成 \\&。\n核對表格的欄數，每列以 \\\\ 結束。",
  "quorvel.diagnosis.brace.title": "大括號沒有閉合",
  "quorvel.diagnosis.brace.detail": "TeX 沒有找到參數結尾的 }。",
  "quorvel.diagnosis.brace.steps":
    "在出錯的那一行及其前面尋找缺少的 }。\n百分比符號寫成 \\%，否則它會註解掉這一行其餘的內容。",
  "quorvel.diagnosis.item.title": "清單缺少 \\item",
  "quorvel.diagnosis.item.detail": "清單是空的，或第一個項目前有其他文字。",
  "quorvel.diagnosis.item.steps": "每個項目以 \\item 開頭，並刪除空清單。\n如果出錯的是參考文獻，請至少引用一篇文獻。",
  "quorvel.diagnosis.bibliography.title": "找不到參考文獻庫",
  "quorvel.diagnosis.bibliography.detail": "專案中沒有這個 .bib 檔案，所以引用都顯示為問號。",
  "quorvel.diagnosis.bibliography.steps":
    "核對 \\bibliography 或 \\addbibresource 中的名稱和大小寫。\n如果缺少這個檔案，請上傳到專案中。",
  "quorvel.diagnosis.reference.title": "有引用沒有解析",
  "quorvel.diagnosis.reference.detail": "找不到引用的鍵或文獻庫。其他錯誤使編譯提前結束時，也會出現這種情況。",
  "quorvel.diagnosis.reference.steps": "先修復其他錯誤。\n核對 \\cite 和 \\ref 中的鍵，並確認 .bib 檔案在專案中。",
  "quorvel.diagnosis.timeout.title": "編譯逾時",
  "quorvel.diagnosis.timeout.detail": "可能有指令陷入無窮迴圈，或圖片、繪圖過於複雜。",
  "quorvel.diagnosis.timeout.steps": "檢查最近定義的指令是否呼叫了自己。\n壓縮大圖，將複雜的繪圖先匯出為 PDF 再插入。",
  "quorvel.diagnosis.auxiliary.title": "輔助檔案已過期",
  "quorvel.diagnosis.auxiliary.detail": "biblatex 留下的檔案與現在的參考文獻設定不一致。",
  "quorvel.diagnosis.auxiliary.steps":
    "刪除上傳的 .aux 和 .bcf 檔案；如果有 .bib 檔案，也刪除 .bbl。\nbiblatex 和 BibTeX 樣式只保留一種，然後重新編譯。",
  "quorvel.diagnosis.command.title": "指令未定義",
  "quorvel.diagnosis.command.detail": "指令拼寫有誤，或沒有載入提供它的套件。",
  "quorvel.diagnosis.command.steps":
    "檢查拼寫；指令後緊接文字時，中間加一個空格。\n在導言區載入所需套件，或用 \\newcommand 定義它。"
} satisfies Translation<typeof en>
