/*
 * Prepends a status line, worded by the `agent_running` parameter, and keeps the settings sections
 * hidden; the line's id makes a second run return early.
 */
import type { Injected } from "#desktop/workbench/injected/contract.ts"

const ID = "quorvel-roundtable-notice"
const RUNNING = "Agent 正在后台执行圆桌；实时进度见主对话。完成后自动打开本次讨论，不会重复扣费。"
const ENDED = "此处展示学者讨论结果；查询学者、分身问答或继续圆桌，请在主 Agent 对话中提出。"

/** Shows the notice, and hides the settings: the user would pay again for a discussion that is started here. */
const notice: Injected<"roundtable-notice"> = () => {
  if (document.getElementById(ID)) return
  const isRunning = new URLSearchParams(location.search).get("agent_running") === "1"
  const line = Object.assign(document.createElement("div"), { id: ID, role: "status" })
  line.textContent = isRunning ? RUNNING : ENDED
  document.body.prepend(line)

  hideSettings()
  const observer = new MutationObserver(hideSettings)
  observer.observe(document.body, { childList: true, subtree: true })
  // A persisted page can come back from the back/forward cache, so its observer stays connected.
  addEventListener("pagehide", ({ persisted }) => persisted || observer.disconnect())
}
export default notice

/**
 * Runs again when nodes are added or removed. Setting these attributes doesn't trigger the
 * observer, which watches only child lists.
 */
function hideSettings() {
  for (const settings of document.querySelectorAll<HTMLElement>('section[aria-label="讨论设置"]')) {
    settings.inert = true
    settings.hidden = true
  }
}
