// Words by which a button, a link or a dialog may ask for more than a look.

const ENGLISH =
  /\b(delete|remove|erase|send|submit|purchase|pay|checkout|transfer|publish|upload|install|sudo|permission|password|credential|captcha|verification|sign.?in|log.?in)\b/i
const CHINESE = /删除|移除|清空|发送|提交|购买|付款|支付|转账|发布|上传|授权|密码|登录|验证码|人机验证|安全验证|安装/

export const approvalSensitiveAction = (text: string) => ENGLISH.test(text) || CHINESE.test(text)
