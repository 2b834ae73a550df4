/** The messages of the errors that the readers in common/office throw. */
const REASONS = new Map([
  ["password", "文件有密码保护，请去掉密码后重试"],
  ["legacy", "无法读取这份旧格式文件，请用 Office 或 WPS 打开，另存为 .docx、.xlsx 或 .pptx 后重试"]
])

/** Returns advice for the user if an office file is too old or protected by a password. */
export const officeFailure = (error: unknown) => (error instanceof Error ? REASONS.get(error.message) : undefined)
