import type { Injected } from "#desktop/workbench/injected/contract.ts"

/** Navigates to "/" when the drawer is closed, which closes the view. Otherwise the page of requests would appear. */
const endWhenClosed: Injected<"knowledge-close"> = () => {
  const { dataset } = document.documentElement
  if (dataset["quorvelClose"]) return
  dataset["quorvelClose"] = ""
  document.addEventListener(
    "click",
    (event) => {
      const button = event.target instanceof Element && event.target.closest(".ant-drawer-close, .ant-drawer-mask")
      if (button && button.closest('.ant-drawer[data-quorvel-source="expo"]')) location.assign("/")
    },
    true
  )
}
export default endWhenClosed
