/*
 * Holds the Simplified Chinese wording for compile failures and the compile log. The English texts
 * are imported only as a type, so they are checked against here but not loaded by this module.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/latex/failure/texts/en.ts"

/**
 * Placeholder names must stay as in English, because callers pass values by name. Their position
 * is free: the line number stands between two characters here. `satisfies` checks the object
 * without replacing its own, more exact type.
 */
export default {
  "quorvel.compile.title": "编译失败",
  "quorvel.compile.unconfirmedTitle": "无法确认编译结果",
  "quorvel.compile.submitTitle": "无法开始编译",
  "quorvel.compile.submit": "编译服务没有收到这次请求，请稍后重新编译。",
  "quorvel.compile.diskFull": "磁盘空间不足，编译没有开始。请清理磁盘后重试。",
  "quorvel.compile.status": "编译可能仍在进行。请稍后重新打开项目，或重新编译。",
  "quorvel.compile.cancel": "无法停止编译，它仍在进行。",
  "quorvel.compile.summary": "错误摘要",
  "quorvel.compile.locate": "定位错误",
  "quorvel.compile.previous": "上一个错误",
  "quorvel.compile.next": "下一个错误",
  "quorvel.compile.position": "{{file}} 第 {{line}} 行",
  "quorvel.compile.reason": "可能的原因",
  "quorvel.compile.steps": "可以这样做",
  "quorvel.compile.unknown": "这不是常见的错误，可以从完整日志中的第一处错误查起。",
  "quorvel.compile.loading": "正在加载日志…",
  "quorvel.compile.unavailable": "无法加载日志。",
  "quorvel.compile.fullLog": "查看完整日志",
  "quorvel.compile.aiFix": "让助手修复",
  "quorvel.compile.fixSending": "正在发送…",
  "quorvel.compile.fixSent": "已交给助手",
  "quorvel.compile.fixFailed": "请求没有发给助手，请重试。",
  "quorvel.compile.fixRequest": "请修复这次 LaTeX 编译错误，改动尽量小。",
  "quorvel.latex.log": "编译日志",
  "quorvel.latex.logEmpty": "还没有日志。",
  "quorvel.latex.copyLog": "复制日志",
  "quorvel.latex.logCopied": "已复制日志",
  "quorvel.latex.logCopyFailed": "无法复制，请选中文字后手动复制。"
} satisfies Translation<typeof en>
