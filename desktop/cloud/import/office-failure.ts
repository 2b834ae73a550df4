/** By the messages with which the readers in common/office fail. */
const REASONS = new Map([
  ["password", "文件有密码保护，请去掉密码后重试"],
  ["legacy", "无法读取这份旧格式文件，请用 Office 或 WPS 打开，另存为 .docx、.xlsx 或 .pptx 后重试"]
])

/** What the user can do about an old or protected office file that can't be read. */
export const officeFailure = (error: unknown) => (error instanceof Error ? REASONS.get(error.message) : undefined)
