/*
 * Holds the Simplified Chinese texts of the project dialog, under the keys of the English ones,
 * whose import is for its type only and is erased when compiled.
 */
import type en from "#renderer/dialogs/project/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

/**
 * The colour's own text fills `{{color}}` with no space before it: 粉色 gives 选择粉色. `satisfies`
 * checks the object against the English keys while it keeps its own type.
 */
export default {
  "dialog.project.edit.title": "编辑项目",
  "dialog.project.edit.name": "名称",
  "dialog.project.edit.icon": "图标",
  "dialog.project.edit.icon.choose": "选择图片",
  "dialog.project.edit.icon.remove": "移除图片",
  "dialog.project.edit.icon.hint": "点击选择图片，或把图片拖到这里",
  "dialog.project.edit.icon.hintRemove": "点击移除图片，或拖入另一张",
  "dialog.project.edit.icon.size": "图片会裁成 128 × 128 的正方形",
  "dialog.project.edit.icon.unreadable": "无法读取这张图片，请换一张 PNG 或 JPEG 图片。",
  "dialog.project.edit.color": "颜色",
  "dialog.project.edit.color.select": "选择{{color}}",
  "dialog.project.edit.color.pink": "粉色",
  "dialog.project.edit.color.blue": "蓝色",
  "dialog.project.edit.color.orange": "橙色",
  "dialog.project.edit.color.purple": "紫色",
  "dialog.project.edit.color.cyan": "青色",
  "dialog.project.edit.color.lime": "绿色",
  "dialog.project.edit.startup": "启动命令",
  "dialog.project.edit.startup.description": "为这个项目新建工作区后运行",
  "dialog.project.edit.unsupported": "这个服务器不支持保存项目设置。"
} satisfies Translation<typeof en>
