/*
 * Prepares a knowledge page for display and tells whether that worked. False means that the
 * expected content was not found; nothing has been changed then, so the call can be repeated.
 */
import type { Injected } from "#desktop/workbench/injected/contract.ts"

const ready: Injected<"knowledge-ready"> = (source) => (source === "expo" ? prepareExpo() : prepareJournal())
export default ready

function prepareJournal() {
  const buttons = [...document.querySelectorAll("button")]
  if (!buttons.some(({ textContent }) => textContent.trim() === "我关注的期刊")) return false
  const back = buttons.find((button) => button.querySelector('[data-icon="left"]'))
  // The back button is optional, and its absence doesn't make the page unready.
  back?.style.setProperty("display", "none", "important")
  return true
}

/** The exhibition is a drawer above the page of requests. That page first opens a dialog, which is closed here. */
function prepareExpo() {
  const title = [...document.querySelectorAll(".ant-drawer-title")].find(
    ({ textContent }) => textContent.trim() === "知识库博览"
  )
  const drawer = title?.closest<HTMLElement>(".ant-drawer")
  if (!drawer?.classList.contains("ant-drawer-open")) return false
  // The script for closing looks for this mark, so it is set even when the rest is already done.
  drawer.dataset["quorvelSource"] = "expo"
  if (drawer.dataset["quorvelPrepared"]) return true
  // Set before the clicks, so that repeated calls don't click again in the same drawer.
  drawer.dataset["quorvelPrepared"] = "1"
  requestDialog()?.querySelector<HTMLElement>("button.ant-modal-close")?.click()
  drawer.querySelector('.ant-drawer-header button [data-icon="left"]')?.closest("button")?.click()
  return true
}

const requestDialog = () =>
  [...document.querySelectorAll(".ant-modal-container, .ant-modal-content")].find((dialog) =>
    dialog.querySelector(".ant-modal-title")?.textContent.includes("请求管理")
  )
