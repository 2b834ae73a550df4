/*
 * Holds the Simplified Chinese texts for the error page and the error chain, under the keys of the
 * English file. That file is imported only as a type, so this one doesn't load it at runtime.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/platform/error/texts/en.ts"

/**
 * `satisfies` checks the object against the English texts without changing its own type.
 * Placeholders are filled by name, so their order may differ: the text for a mistyped folder puts
 * `path` before `dir`, while the English one starts with `dir`.
 */
export default {
  "common.unknown": "未知",
  "error.chain.causedBy": "起因：",
  "error.chain.mcpFailed": "MCP 服务器“{{name}}”出错",
  "error.chain.providerAuthFailed": "无法通过 {{provider}} 的验证：{{message}}",
  "error.chain.apiError": "接口出错",
  "error.chain.status": "状态码：{{status}}",
  "error.chain.retryable": "可重试：{{retryable}}",
  "error.chain.responseBody": "响应内容：{{body}}",
  "error.chain.providerInitFailed": "无法启用服务商“{{provider}}”，请检查密钥和设置。",
  "error.chain.configJsonInvalid": "配置文件 {{path}} 不是有效的 JSON",
  "error.chain.configJsonInvalidWithMessage": "配置文件 {{path}} 不是有效的 JSON：{{message}}",
  "error.chain.configDirectoryTypo": "{{path}} 中的文件夹“{{dir}}”不会被读取，请改名为“{{suggestion}}”。",
  "error.chain.configFrontmatterError": "无法解析 {{path}} 开头的元数据：{{message}}",
  "error.page.circular": "[循环引用]",
  "error.page.title": "页面出了问题",
  "error.page.description": "你的对话和文件不受影响，重新加载即可继续。",
  "error.page.server.title": "助手无法启动",
  "error.page.server.description": "你的对话和文件都没有改动。如果重启无效，请查看下面的原因。",
  "error.page.server.noLocks":
    "存放对话的磁盘不支持文件锁定，有些网络磁盘就是这样。请用 --user-data-dir=文件夹 启动 Quorvel，并选择本机磁盘上的文件夹。",
  "error.page.details": "错误详情",
  "error.page.action.reload": "重新加载",
  "error.page.action.restart": "重启应用",
  "error.page.action.exportLogs": "导出日志",
  "error.page.logsExported": "日志已保存到 {{path}}",
  "error.page.logsFailed": "无法导出日志：{{message}}"
} satisfies Translation<typeof en>
