// Runs the agent's commands in the research browser of the window that has claimed them.

import type { BrowserWindow } from "electron"
import { type BrowserResult, runBrowserAction } from "#desktop/browser/automation/run.ts"
import { waitForBrowser } from "#desktop/browser/automation/wait.ts"
import type { BrowserCommand } from "#desktop/browser/bridge/command.ts"
import type { ResearchBrowsers } from "#desktop/browser/browser.ts"

export const executeIn =
  (browsers: () => Pick<ResearchBrowsers, "of">) =>
  async (window: BrowserWindow, command: BrowserCommand, signal: AbortSignal): Promise<BrowserResult> => {
    const current = () => browsers().of(window)
    const browser = await waitForBrowser({
      current,
      visible: ({ shownPage }) => shownPage() !== undefined,
      occluded: () => current()?.isCovered() ?? false,
      destroyed: () => window.isDestroyed(),
      signal
    })
    const page = browser?.shownPage()
    if (!browser || !page) throw new Error("请先打开右侧研究浏览器")
    const { shownPage: shown, downloads } = browser
    const result = await runBrowserAction({ page, signal, shown, downloads: downloads() }, command)
    const { httpStatus, url } = browser.state()
    return httpStatus === undefined ? result : { ...result, output: failureReport(httpStatus, url, result.output) }
  }

/** Else the agent takes an error page for an empty list of results, and searches on. */
function failureReport(httpStatus: number, url: string, pageResult: string) {
  const notice = `网站返回 HTTP ${httpStatus}。这是页面请求失败，不是空搜索结果；不能据此推断验证码、账号封禁或机构无权限。停止重复打开或拼接搜索链接，保留当前页面供用户检查。`
  return JSON.stringify({ httpStatus, failed: true, url, pageResult, notice })
}
