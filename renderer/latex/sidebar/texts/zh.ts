/*
 * Provides the Simplified Chinese texts for the keys that the English file defines. Both imports
 * are types only, so this file loads nothing from the English one at run time.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/latex/sidebar/texts/en.ts"

/**
 * `satisfies` at the end checks the object against the English keys without changing its inferred
 * type. The placeholders keep their English names but may stand anywhere in the sentence: a
 * `count` of 3 in `uploadSucceeded` gives "已上传 3 个".
 */
export default {
  "quorvel.latex.projectFiles": "项目文件",
  "quorvel.latex.mainFile": "主文件",
  "quorvel.latex.filterFiles": "筛选文件",
  "quorvel.latex.noMatchingFiles": "没有匹配的文件",
  "quorvel.latex.addFiles": "新建或上传",
  "quorvel.latex.fileActions": "更多操作",
  "quorvel.latex.rename": "重命名",
  "quorvel.latex.renamePath": "新路径",
  "quorvel.latex.renameCancel": "取消",
  "quorvel.latex.deleteFile": "删除文件",
  "quorvel.latex.deleteFileDescription": "文件会移到项目的回收站，之后可以恢复。",
  "quorvel.latex.setMain": "设为主文件",
  "quorvel.latex.createFile": "新建文件",
  "quorvel.latex.createFolder": "新建文件夹",
  "quorvel.latex.filePath": "文件路径",
  "quorvel.latex.folderName": "文件夹名称",
  "quorvel.latex.uploadFiles": "上传文件",
  "quorvel.latex.uploadFolder": "上传文件夹",
  "quorvel.latex.dropFiles": "拖入或选择文件",
  "quorvel.latex.uploadProgress": "上传进度",
  "quorvel.latex.uploadSucceeded": "已上传 {{count}} 个",
  "quorvel.latex.uploadFailed": "{{count}} 个未上传",
  "quorvel.latex.uploadExists": "已有同名文件，未覆盖。要替换，请先删除旧文件。",
  "quorvel.latex.uploadMainExists":
    "这是主文件，未覆盖。要替换，请先重命名旧文件，再重新上传，然后把新文件设为主文件。",
  "quorvel.latex.uploadInvalid": "项目不支持这个路径",
  "quorvel.latex.uploadError": "无法上传，请重试。",
  "quorvel.latex.uploadRetry": "重新上传",
  "quorvel.latex.trash": "回收站",
  "quorvel.latex.backToFiles": "返回项目文件",
  "quorvel.latex.trashEmpty": "没有已删除的文件",
  "quorvel.latex.trashExpires": "保留至 {{date}}",
  "quorvel.latex.trashMore": "显示更多",
  "quorvel.latex.restoreFile": "恢复"
} satisfies Translation<typeof en>
