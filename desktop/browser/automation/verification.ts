// Detects CAPTCHAs and similar checks. Only the user may solve them. The agent learns whether a page seems to have one,
// but not that it was passed.

import type { WebContents } from "electron"
import { browserOperation, sleep } from "#desktop/browser/automation/wait.ts"
import { runInWorld } from "#desktop/workbench/view/inject.ts"

const LIMIT_MS = 45_000
const POLL_MS = 500

export const readVerification = (page: WebContents, signal?: AbortSignal) =>
  browserOperation(runInWorld(page, "research", "research-verification"), signal)

/**
 * Polls while the page stays at exactly `address`; even a changed query ends the wait. If the
 * first reading is clear, it returns "not_detected" at once, because there was no check whose end
 * it could observe.
 */
export async function waitVerification(page: WebContents, address: string, signal: AbortSignal) {
  const end = Date.now() + LIMIT_MS
  let wasSuspected = false
  let clearReadings = 0
  while (Date.now() < end) {
    if (signal.aborted) throw new Error("等待验证已取消")
    if (page.isDestroyed()) throw new Error("研究浏览器已关闭")
    const url = page.getURL()
    if (url !== address)
      return { status: "page_changed", url, notice: "页面已变化，请 inspect 重新确认，不代表验证已通过。" }

    const { suspected } = await readVerification(page, signal)
    if (!suspected && !wasSuspected) {
      const notice = "没有可跟踪的验证控件，不能推断通过。请结合截图或询问用户确认，不要循环等待。"
      return { status: "not_detected", notice }
    }
    wasSuspected = true
    // Two clear readings in a row are needed, so a check that briefly vanishes while it reloads
    // doesn't end the wait. Suspected, clear, suspected, clear, clear counts 0, 1, 0, 1, 2 and
    // returns after the fifth reading.
    clearReadings = suspected ? 0 : clearReadings + 1
    if (clearReadings === 2) {
      const notice = "验证提示已消失，请 inspect 确认目标页面或下载结果后再继续。"
      return { status: "challenge_disappeared", notice }
    }
    await sleep(POLL_MS, signal, "等待验证已取消")
  }
  const notice = "仍需用户完成验证，本轮等待已结束；不要刷新页面或反复尝试。"
  return { status: "timeout", notice }
}
