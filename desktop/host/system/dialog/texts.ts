// The texts of the dialogs and menus that a desktop would normally draw itself.

import type { Language } from "#desktop/host/page/contract.ts"

/** The characters that Windows forbids in names. With word joiners and no-break spaces, they stay on one line. */
const FORBIDDEN = '< > : " | ? *'.replaceAll(" ", "\u2060\u00a0")

const en = {
  ok: "OK",
  cancel: "Cancel",
  open: "Open",
  choose: "Choose",
  save: "Save",
  replace: "Replace",
  up: "Parent folder",
  location: "Location",
  name: "Name",
  newFolder: "New folder",
  empty: "Nothing to choose in this folder",
  exists: "Replace “{name}”?",
  existsDetail: "A file of this name is already there. Its contents will be lost.",
  missing: "“{name}” does not exist.",
  denied: "You have no permission for “{name}”.",
  taken: "“{name}” already exists.",
  notOnWindows: `Windows does not allow the name “{name}”. It can have up to 255 characters, but none of ${FORBIDDEN}`,
  failed: "“{name}” cannot be used ({code}).",
  undo: "Undo",
  redo: "Redo",
  cut: "Cut",
  copy: "Copy",
  paste: "Paste",
  pasteAndMatchStyle: "Paste as plain text",
  delete: "Delete",
  selectAll: "Select all"
}

export type Texts = typeof en

export const texts: Record<Language, Texts> = {
  en,
  zh: {
    ok: "确定",
    cancel: "取消",
    open: "打开",
    choose: "选择",
    save: "保存",
    replace: "替换",
    up: "上一级文件夹",
    location: "位置",
    name: "名称",
    newFolder: "新建文件夹",
    empty: "这个文件夹里没有可选的内容",
    exists: "要替换“{name}”吗？",
    existsDetail: "已有同名文件，替换后原来的内容无法恢复。",
    missing: "找不到“{name}”。",
    denied: "没有访问“{name}”的权限。",
    taken: "“{name}”已存在。",
    notOnWindows: `Windows 不允许使用名称“{name}”。名称最多 255 个字符，不能包含 ${FORBIDDEN}`,
    failed: "无法使用“{name}”（{code}）。",
    undo: "撤销",
    redo: "重做",
    cut: "剪切",
    copy: "复制",
    paste: "粘贴",
    pasteAndMatchStyle: "粘贴为纯文本",
    delete: "删除",
    selectAll: "全选"
  },
  zht: {
    ok: "確定",
    cancel: "取消",
    open: "開啟",
    choose: "選擇",
    save: "儲存",
    replace: "取代",
    up: "上一層資料夾",
    location: "位置",
    name: "名稱",
    newFolder: "新增資料夾",
    empty: "這個資料夾裡沒有可選的項目",
    exists: "要取代「{name}」嗎？",
    existsDetail: "已有同名檔案，取代後原本的內容無法復原。",
    missing: "找不到「{name}」。",
    denied: "沒有存取「{name}」的權限。",
    taken: "「{name}」已存在。",
    notOnWindows: `Windows 不允許使用名稱「{name}」。名稱最多 255 個字元，不能包含 ${FORBIDDEN}`,
    failed: "無法使用「{name}」（{code}）。",
    undo: "復原",
    redo: "重做",
    cut: "剪下",
    copy: "複製",
    paste: "貼上",
    pasteAndMatchStyle: "貼上純文字",
    delete: "刪除",
    selectAll: "全選"
  }
}
