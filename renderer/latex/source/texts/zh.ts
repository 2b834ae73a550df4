import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/latex/source/texts/en.ts"

export default {
  "quorvel.latex.backHome": "返回 LaTeX 项目列表",
  "quorvel.latex.projectMissing": "这个项目已被删除。它可能还在“我的文档”的回收站里。",
  "quorvel.latex.discard": "这个文件有尚未保存的修改，要放弃修改并继续吗？",
  "quorvel.latex.diskFull": "磁盘空间不足，未能保存。请清理磁盘后重试。",
  "quorvel.latex.saveFailed": "文件还没有保存，你的修改仍在编辑器中。",
  "quorvel.latex.deletedDraft": "这个文件已被删除。你的修改仍在编辑器中，请复制出来，或从回收站恢复文件。",
  "quorvel.latex.sharingRefused": "协作认证失败",
  "quorvel.latex.sharingNotStored": "协作内容暂时无法保存",
  "quorvel.latex.pdfOutdated": "已编译，但无法读取新的 PDF（预览最大支持 32 MB），预览没有更新。",
  "quorvel.latex.conflictTitle": "文件有两个不同的版本",
  "quorvel.latex.conflictDescription":
    "已保存的内容与你的修改不一致。请选择保留哪一份，另一份将被替换；决定之前不会保存。",
  "quorvel.latex.conflictStanding": "文件有两个版本，选定前不会保存或编译。",
  "quorvel.latex.conflictDecide": "比较并选择",
  "quorvel.latex.conflictStored": "已保存的版本",
  "quorvel.latex.conflictLocal": "我的版本",
  "quorvel.latex.conflictLater": "稍后决定",
  "quorvel.latex.conflictTakeStored": "使用已保存的版本",
  "quorvel.latex.conflictKeepLocal": "保留我的版本",
  "quorvel.latex.mainFileDeleteBlocked": "不能删除主文件，请先把另一个文件设为主文件。",
  "quorvel.latex.saveBeforeDelete": "请先保存当前文件，再删除。",
  "quorvel.latex.saveBeforeRename": "请先保存当前文件，再重命名。",
  "quorvel.latex.saveBeforeFiles": "请先完成输入并保存当前文件，再添加文件。",
  "quorvel.latex.fileExists": "已有同名的文件或文件夹。只有大小写不同也算同名。",
  "quorvel.latex.invalidPath":
    "这个路径无法使用。请输入项目内的相对路径（如 chapters/intro.tex），不要包含特殊字符，也不要用 Windows 保留的名称（如 aux）。",
  "quorvel.latex.textExtension": "文本文件的新名称须保留原来的扩展名，或使用 .tex、.bib、.sty、.cls、.txt 或 .md。",
  "quorvel.latex.assetExtension": "新名称须保留原来的扩展名。",
  "quorvel.latex.renameIncomplete": "重命名没有得到确认，请核对文件列表。",
  "quorvel.latex.restoreFailed": "无法恢复文件，原位置可能已有同名文件。",
  "quorvel.latex.refreshFilesFailed": "上传已结束，但文件列表没有刷新。"
} satisfies Translation<typeof en>
