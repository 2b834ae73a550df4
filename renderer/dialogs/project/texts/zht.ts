/*
 * Holds the Traditional Chinese texts of the project dialog, checked at compile time against the
 * type of the English ones.
 */
import type en from "#renderer/dialogs/project/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

/**
 * The wording differs from the Simplified texts in more than its characters, such as 專案 for 项目 and
 * 圖示 for 图标, so converting those character by character wouldn't give these. Here `{{color}}`
 * becomes 選擇粉紅色 for pink.
 */
export default {
  "dialog.project.edit.title": "編輯專案",
  "dialog.project.edit.name": "名稱",
  "dialog.project.edit.icon": "圖示",
  "dialog.project.edit.icon.choose": "選擇圖片",
  "dialog.project.edit.icon.remove": "移除圖片",
  "dialog.project.edit.icon.hint": "按一下選擇圖片，或把圖片拖曳到這裡",
  "dialog.project.edit.icon.hintRemove": "按一下移除圖片，或拖入另一張",
  "dialog.project.edit.icon.size": "圖片會裁成 128 × 128 的正方形",
  "dialog.project.edit.icon.unreadable": "無法讀取這張圖片，請換一張 PNG 或 JPEG 圖片。",
  "dialog.project.edit.color": "顏色",
  "dialog.project.edit.color.select": "選擇{{color}}",
  "dialog.project.edit.color.pink": "粉紅色",
  "dialog.project.edit.color.blue": "藍色",
  "dialog.project.edit.color.orange": "橘色",
  "dialog.project.edit.color.purple": "紫色",
  "dialog.project.edit.color.cyan": "青色",
  "dialog.project.edit.color.lime": "綠色",
  "dialog.project.edit.startup": "啟動指令",
  "dialog.project.edit.startup.description": "為這個專案新增工作區後執行",
  "dialog.project.edit.unsupported": "這個伺服器不支援儲存專案設定。"
} satisfies Translation<typeof en>
