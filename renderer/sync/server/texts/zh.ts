import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/sync/server/texts/en.ts"

export default {
  "wsl.server.label": "WSL",
  "error.serverSDK.noServerAvailable": "没有可用的服务器",
  "error.chain.unknown": "未知错误",
  "error.chain.unexpected": "服务器出现意外错误，在日志中的编号是 {{ref}}。",
  "error.chain.diskFull": "磁盘空间不足，请腾出空间后重试。",
  "error.chain.busy": "助手还在工作，请等它结束后重试。",
  "error.chain.trustChanged": "这个文件夹的设置刚刚有了变化，请重新查看。",
  "error.chain.unreachable": "无法连接到服务器",
  "error.chain.configJsonInvalidAt": "配置文件 {{path}} 在第 {{line}} 行第 {{column}} 列附近有语法错误",
  "error.chain.configInvalid": "配置文件 {{path}} 有误",
  "error.chain.configInvalidWithMessage": "配置文件 {{path}} 有误：{{message}}",
  "error.config.issue": "{{place}}：{{reason}}",
  "error.config.place": "第 {{line}} 行的 {{setting}}",
  "error.config.expected": "应为 {{values}}",
  "error.config.atLeast": "应为不小于 {{minimum}} 的数",
  "error.config.moreThan": "应为大于 {{minimum}} 的数",
  "error.config.wrongValue": "这里不能用这个值",
  "error.config.is.missing": "缺少这一项",
  "error.config.is.repeated": "出现了两次，只有最后一次有效",
  "error.config.type.text": "带引号的文本",
  "error.config.type.number": "数字",
  "error.config.type.integer": "整数",
  "error.config.type.list": "列表 […]",
  "error.config.type.object": "对象 {…}",
  "error.chain.modelNotFound": "找不到模型：{{provider}}/{{model}}",
  "error.chain.didYouMean": "你要找的是不是：{{suggestions}}",
  "error.chain.checkConfig": "请检查配置（kestrune.json）中的服务商和模型名称",
  "error.chain.missingFolder": "找不到文件夹 {{path}}，它可能已被移动或改名。恢复原来的名称和位置后，一切照常。",
  "error.chain.sessionGone": "找不到这个对话，它可能已被删除。"
} satisfies Translation<typeof en>
