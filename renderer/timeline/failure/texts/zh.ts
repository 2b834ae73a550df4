import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/timeline/failure/texts/en.ts"

export default {
  "ui.failure.disk": "磁盘空间不足，请腾出空间后重发。",
  "ui.failure.key": "服务商不接受这个 API 密钥，请检查密钥是否完整、是否仍然有效。",
  "ui.failure.address": "这个地址上没有模型服务，请检查服务商的接口地址。",
  "ui.failure.unreachable": "无法连接服务商，请检查网络和接口地址。",
  "ui.failure.balance": "服务商账户的余额或额度不足，请充值或换一个模型。",
  "ui.failure.model": "服务商没有这个模型，请检查模型名称或换一个模型。",
  "ui.failure.refused": "服务商拒绝了请求，你的账户或所在地区可能无法使用这个模型。",
  "ui.failure.limit": "请求过于频繁，服务商已限流，请稍等或换一个模型。",
  "ui.failure.down": "服务商暂时不可用，请稍等或换一个模型。",
  "ui.failure.overflow": "内容超出了模型的上下文长度，请少发一些、新建对话，或换一个上下文更长的模型。",
  "ui.failure.length": "回答达到了模型的长度上限，没有写完。",
  "ui.failure.empty": "模型没有给出回答，请重发或换一个模型。",
  "ui.failure.filter": "这次回答被服务商的内容审核拦下了。",
  "ui.failure.unknown": "无法完成这次回答。",
  "ui.failure.row": "无法显示这段内容，对话记录仍然完好。",
  "ui.failure.continue": "发送“继续”可以从这里接着做。",
  "ui.failure.summary": "发送 /compact 可以再压缩一次。",
  "ui.failure.action.provider": "设置服务商",
  "ui.failure.action.model": "更换模型",
  "ui.failure.action.resend": "编辑后重发",
  "ui.sessionTurn.retry.retrying": "正在重试…",
  "ui.sessionTurn.retry.inSeconds": "{{seconds}} 秒后重试",
  "ui.sessionTurn.retry.attemptLine": "{{line}}（第 {{attempt}} 次）",
  "ui.sessionTurn.retry.geminiHot": "这个模型的额度暂时用完了。"
} satisfies Translation<typeof en>
